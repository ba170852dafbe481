import { PICTURE_BYTES, PICTURE_TOO_LARGE } from "../../contract/choices";
import type { Id } from "../../contract/common";
import type { FilePurpose, PictureType } from "../../contract/files";
import type { Pack } from "../shell/picture-form";
import { dataUrlOf } from "../shell/pictures";
import { api } from "./api";
import { isUnanswered } from "./api-error";
import { findOut } from "./keyed-writes";
import type { OnProgress } from "./progress";
import { session } from "./session";

const pictureTypes: PictureType[] = ["image/jpeg", "image/png", "image/webp", "image/gif"];

/** For a picture form whose request names its pictures by their ids. What could not be uploaded leaves the form. */
export function uploadAs(purpose: FilePurpose): Pack<Id<"file">> {
  return (picture, onProgress, name) =>
    uploadPicture(new File([picture], name, picture), purpose, onProgress).catch((error) => {
      throw isUnanswered(error) ? new Error("图片上传失败，请重新选择") : error;
    });
}

/** Uploads a picture, and gives its file id once the server has checked it. */
export async function uploadPicture(
  file: Blob,
  purpose: FilePurpose,
  onProgress?: OnProgress,
): Promise<Id<"file">> {
  if (!session()) throw new Error("请先登录后再上传");
  const contentType = pictureTypes.find((type) => type === file.type);
  if (!contentType) throw new Error("请选择 JPG、PNG、WebP 或 GIF 图片");
  if (file.size > PICTURE_BYTES) throw new Error(PICTURE_TOO_LARGE);
  if (file.size === 0) throw new Error("图片大小不正确");
  // Browsers offer it over https only, and a phone may open the demonstration without.
  if (!__DEMONSTRATION__ && !crypto.subtle) throw new Error("当前浏览器不支持安全文件校验");

  const originalName = (file instanceof File && file.name.slice(0, 300)) || "evidence.jpg";
  const announced = { sizeBytes: file.size, sha256: __DEMONSTRATION__ ? "" : await sha256Of(file) };
  const { fileId, upload } = await api("POST /files/sts-credentials", {
    body: { purpose, originalName, contentType, ...announced },
  });
  const body = { ...upload, dataUrl: await dataUrlOf(file) };
  // Refused until the picture has arrived: so it also tells what became of one whose answer was lost.
  const confirm = () => api("POST /files/:fileId/confirm", { fileId, body: announced });
  const checked = await api("PUT /files/:fileId/content", { fileId, body, onProgress })
    .then(confirm)
    .catch((failure) => findOut(failure, async () => ({ outcome: await confirm() })));
  const { uploadStatus, scanStatus } = { ...checked.file };
  if (uploadStatus !== "uploaded" || scanStatus !== "clean") {
    throw new Error("图片未通过安全扫描");
  }
  return fileId;
}

export async function sha256Of(file: Blob): Promise<string> {
  const digest = await crypto.subtle.digest("SHA-256", await new Response(file).arrayBuffer());
  return [...new Uint8Array(digest)].map((byte) => byte.toString(16).padStart(2, "0")).join("");
}
