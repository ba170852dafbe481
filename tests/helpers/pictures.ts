import { expect, type Locator, type Page } from "@playwright/test";
import { bytesOf } from "../../server/testing/pictures";

/** A small picture for a file field. */
export const picture = {
  name: "proof.png",
  mimeType: "image/png",
  buffer: bytesOf("image/png"),
};

/** As Android's cameras save them: Chrome cannot read it. */
export const heicPhoto = {
  name: "IMG_20261231.heic",
  mimeType: "image/heic",
  buffer: Buffer.from("\0\0\0\x18ftypheic\0\0\0\0mif1heic"),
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

/** Presses what asks for a file, and chooses one. */
export async function choose(control: Locator, file = picture) {
  const chooser = control.page().waitForEvent("filechooser");
  await control.click();
  await (await chooser).setFiles(file);
}

/** Chooses the proof of a step on the detail page. */
export async function choosePicture(page: Page, step: number) {
  const tile = page.getByRole("button", { name: `上传第${step}步验证图` });
  await choose(tile);
  await expect(tile).toContainText("验证图已上传");
}
