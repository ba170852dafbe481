import type { FilePurpose, PictureType } from "../../contract/files";
import { byId } from "../common/dom";
import { showToast } from "../shell/toast";
import { api } from "./api";
import { session } from "./session";

/** A picture that the server keeps as a file. Other requests name it by its id. */
export interface UploadedPicture {
  fileId: string;
  /** The picture as a data address */
  preview: string;
  name: string;
}

const pictureTypes: PictureType[] = ["image/jpeg", "image/png", "image/webp", "image/gif"];
const MAX_BYTES = 8 * 1024 * 1024;

/** Has the user choose a file, also the same one again. */
export function openPicker(id: string) {
  const picker = byId<HTMLInputElement>(id);
  picker.value = "";
  picker.click();
}

/** The chosen screenshots, as many as there is room for; none when one is too large. */
export function chosenScreenshots(picker: HTMLInputElement, room: number): File[] {
  const files = [...(picker.files ?? [])].slice(0, room);
  if (files.every(({ size }) => size <= MAX_BYTES)) return files;
  showToast("单张截图不能超过8MB");
  return [];
}

/** Uploads a chosen file or a data address, and resolves once the server has found the picture clean. */
export async function uploadPicture(
  source: Blob | string,
  purpose: FilePurpose,
  originalName = "evidence.jpg",
): Promise<UploadedPicture> {
  if (!session()) throw new Error("请先登录后再上传");
  const file = typeof source === "string" ? await blobOf(source) : source;
  const contentType = pictureTypes.find((type) => type === file.type);
  if (!contentType) throw new Error("请选择 JPG、PNG、WebP 或 GIF 图片");
  if (file.size > MAX_BYTES) throw new Error("单张图片不能超过8MB");
  if (file.size === 0) throw new Error("图片大小不正确");
  if (!crypto.subtle) throw new Error("当前浏览器不支持安全文件校验");

  const name = (file instanceof File && file.name) || originalName;
  const dataUrl = typeof source === "string" ? source : await dataUrlOf(file);
  const announced = { sizeBytes: file.size, sha256: await sha256Of(file) };
  const { fileId, upload } = await api("POST /files/sts-credentials", {
    body: { purpose, originalName: name.slice(0, 300), contentType, ...announced },
  });
  await api("PUT /files/:fileId/content", { fileId, body: { ...upload, dataUrl } });
  const checked = await api("POST /files/:fileId/confirm", { fileId, body: announced });
  if (checked.file.uploadStatus !== "uploaded" || checked.file.scanStatus !== "clean") {
    throw new Error("图片未通过安全扫描");
  }
  return { fileId, preview: dataUrl, name };
}

const presets = {
  /** Avatars, chat pictures, evidence: they travel inside a request. */
  evidence: { maxEdge: 1100, qualities: [0.7, 0.5, 0.38], maxChars: 760_000 },
  /** A worker's proof, on which small print must stay readable. */
  proof: { maxEdge: 2400, qualities: [0.82, 0.68, 0.52], maxChars: 11_000_000 },
};

/** Shrinks a picture on the device to a JPEG data address that its request has room for. */
export async function compressPicture(
  file: Blob,
  preset: keyof typeof presets = "evidence",
): Promise<string> {
  if (!file.type.startsWith("image/")) throw new Error("请选择图片文件");
  const { maxEdge, qualities, maxChars } = presets[preset];
  const address = URL.createObjectURL(file);
  try {
    const picture = new Image();
    picture.src = address;
    await picture.decode().catch(() => {
      throw new Error("图片解析失败");
    });
    const canvas = drawnSmaller(picture, maxEdge);
    for (const quality of qualities) {
      const dataUrl = canvas.toDataURL("image/jpeg", quality);
      if (dataUrl.length <= maxChars) return dataUrl;
    }
    throw new Error("图片压缩后仍过大，请选择较小图片");
  } finally {
    URL.revokeObjectURL(address);
  }
}

function drawnSmaller(picture: HTMLImageElement, maxEdge: number): HTMLCanvasElement {
  const { naturalWidth: width, naturalHeight: height } = picture;
  const factor = Math.min(1, maxEdge / Math.max(width, height));
  const canvas = document.createElement("canvas");
  canvas.width = Math.max(1, Math.round(width * factor));
  canvas.height = Math.max(1, Math.round(height * factor));
  const context = canvas.getContext("2d") as CanvasRenderingContext2D;
  // A JPEG has no transparency: what is clear would turn black.
  context.fillStyle = "#fff";
  context.fillRect(0, 0, canvas.width, canvas.height);
  context.drawImage(picture, 0, 0, canvas.width, canvas.height);
  return canvas;
}

export async function blobOf(dataUrl: string): Promise<Blob> {
  if (!dataUrl.startsWith("data:image/")) throw new Error("请选择 JPG、PNG、WebP 或 GIF 图片");
  return (await fetch(dataUrl)).blob();
}

export function dataUrlOf(file: Blob): Promise<string> {
  return new Promise((resolve, reject) => {
    const reader = new FileReader();
    reader.onload = () => resolve(reader.result as string);
    reader.onerror = () => reject(new Error("图片读取失败"));
    reader.readAsDataURL(file);
  });
}

async function sha256Of(file: Blob): Promise<string> {
  const digest = await crypto.subtle.digest("SHA-256", await new Response(file).arrayBuffer());
  return [...new Uint8Array(digest)].map((byte) => byte.toString(16).padStart(2, "0")).join("");
}
