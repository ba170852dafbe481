interface Ratings {
  ratings: number;
  /** Those with 4 or 5 stars */
  goodRatings: number;
  /** The sum of the platform's corrections, in percent */
  reputationAdjust: number;
}

/** A publisher's reputation in percent with one decimal. Whoever has no ratings yet starts at 100. */
export function reputationScore({ ratings, goodRatings, reputationAdjust }: Ratings): number {
  const share = ratings > 0 ? (goodRatings / ratings) * 100 : 100;
  return Math.round(Math.min(100, Math.max(0, share + reputationAdjust)) * 10) / 10;
}
