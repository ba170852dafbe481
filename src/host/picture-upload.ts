import type { FilePurpose } from "../../contract/files";
import { sha256Of, uploadPicture } from "../client/uploads";
import { dataUrlOf, shrinkPicture } from "../shell/pictures";

/** Uploads a chosen file or a data address, and tells all that a host needs to show and attach it. */
export async function uploadForHost(source: Blob | string, purpose: FilePurpose, otherName = "evidence.jpg") {
  const content = typeof source === "string" ? blobOf(source) : source;
  const name = (source instanceof File && source.name) || otherName;
  const picture = new File([content], name, { type: content.type });
  return {
    fileId: await uploadPicture(picture, purpose),
    preview: await dataUrlOf(picture),
    name,
    contentType: picture.type,
    sizeBytes: picture.size,
    sha256: await sha256Of(picture),
  };
}

/** For pictures that travel inside a request, such as the evidence of a rejection */
export const shrunkForHost = async (picture: Blob) => dataUrlOf(await shrinkPicture(picture));

/** What is no data address gets no type, and is refused for that. */
function blobOf(dataUrl: string): Blob {
  const [, type = "", base64 = ""] = /^data:([^;]+);base64,([A-Za-z\d+/=\r\n]*)$/.exec(dataUrl) ?? [];
  return new Blob([Uint8Array.from(atob(base64), (byte) => byte.charCodeAt(0))], { type });
}
