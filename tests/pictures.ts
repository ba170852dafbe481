/** A small picture for a file field. */
export const picture = {
  name: "proof.png",
  mimeType: "image/png",
  buffer: Buffer.from(
    "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==",
    "base64",
  ),
};

/** Two frames of a film. */
export const video = {
  name: "clip.webm",
  mimeType: "video/webm",
  buffer: Buffer.from(
    "GkXfo59ChoEBQveBAULygQRC84EIQoKEd2VibUKHgQRChYECGFOAZwEAAAAAAAF+EU2bdLlNu4tTq4QVSalmU6yBbk27i1OrhBZUrmtTrIGTTbuLU6uEH0O2dVOsgdNNu4xTq4QcU7trU6yCAWzsrgAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAVSalmoCrXsYMPQkBEiYRCyHhSTYCGQ2hyb21lV0GGQ2hyb21lFlSua7uuudeBAXPFhm0whY40OYOBAVXugQGGhVZfVlA44J2wgRC6gRBTwIEBVbCQVbGBAVW5gQJVuoENVbuBAR9DtnUBAAAAAAAAjeeBAKDNoaOBAAAAEAIAnQEqEAAQAADHCIWFiJmEiAUCAAwNYAD+/vkeAHWhpaaj7oEBpZ4QAgCdASoQABAABIcIhYWImYSIGAIADA1gAP72pQCguaGZgQBkALEBAAMQPAAYADA/9AwAAAD+/oJMAHWhmKaW7oEBpZGxAQASEPAAGAAYWC/0AAgAAPuBABxTu2uNu4uzgQC3hveBAfGB0w==",
    "base64",
  ),
};
