import { expect, type Page } from "@playwright/test";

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

/** A picture as it travels inside a request. */
export const jpegAddress =
  "data:image/jpeg;base64,/9j/4AAQSkZJRgABAQAAAQABAAD/2wBDAP//////////////////////////////////////////////////////////////////////////////////////2wBDAf//////////////////////////////////////////////////////////////////////////////////////wAARCAABAAEDASIAAhEBAxEB/8QAFQABAQAAAAAAAAAAAAAAAAAAAAP/xAAUEAEAAAAAAAAAAAAAAAAAAAAA/8QAFAEBAAAAAAAAAAAAAAAAAAAAAP/EABQRAQAAAAAAAAAAAAAAAAAAAAD/2gAMAwEAAhEDEQA/AJgA/9k=";

/** Presses a button that asks for a file, and chooses one. */
export async function choose(page: Page, button: string, file = picture) {
  const chooser = page.waitForEvent("filechooser");
  await page.getByRole("button", { name: button }).click();
  await (await chooser).setFiles(file);
}

/** Chooses the proof of a step on the detail page. */
export async function choosePicture(page: Page, step: number) {
  const tile = `上传第${step}步验证图`;
  await choose(page, tile);
  await expect(page.getByRole("button", { name: tile })).toContainText("验证图已上传");
}
