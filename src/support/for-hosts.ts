import { sha256Of, uploadPicture } from "../backend/uploads";
import { dataUrlOf } from "../shell/pictures";

/** Takes a chosen file or a data address, and tells all that a host needs to show and attach it. */
export async function uploadSupportAttachment(source: Blob | string) {
  const picture = typeof source === "string" ? blobOf(source) : source;
  return {
    fileId: await uploadPicture(picture, "support_attachment"),
    preview: await dataUrlOf(picture),
    name: source instanceof File ? source.name : "support-attachment.jpg",
    contentType: picture.type,
    sizeBytes: picture.size,
    sha256: await sha256Of(picture),
  };
}

function blobOf(dataUrl: string): Blob {
  const [, type = "", base64 = ""] = /^data:([^;]+);base64,(.*)$/.exec(dataUrl) ?? [];
  return new Blob([Uint8Array.from(atob(base64), (byte) => byte.charCodeAt(0))], { type });
}
