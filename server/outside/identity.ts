import type { Verification } from "../../contract/profile";
import { Refusal } from "../refusal";
import type { Settings } from "../settings";

/** What the server needs of a service that knows who people are. */
interface IdentityProvider {
  name: string;
  /** Whether a name and an identity number belong together. `pending` leaves it to an administrator. */
  check: (person: { name: string; idNumber: string }) => Promise<Verification["status"]>;
}

/** What the stand-in answers to a name that contains the word; any other name is verified. */
const answers: [word: string, status: Verification["status"]][] = [
  ["不符", "rejected"],
  ["故障", "failed"],
  ["待审", "pending"],
];

const standIn: IdentityProvider = {
  name: "stand-in",
  check: async ({ name }) => answers.find(([word]) => name.includes(word))?.[1] ?? "verified",
};

/** No provider is connected yet: on a development server the name entered chooses the outcome. */
export function identityProvider({ production }: Pick<Settings, "production">): IdentityProvider {
  if (production) {
    throw new Refusal("IDENTITY_UNAVAILABLE", "实名认证服务暂时不可用，请稍后重试", { status: 503 });
  }
  return standIn;
}
