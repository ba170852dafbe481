import { showToast } from "./toast";

/** Copies a text and says so. */
export async function copyText(text: string, message: string, failure = "复制失败，请长按文字复制") {
  const isCopied = await navigator.clipboard?.writeText(text).then(
    () => true,
    () => false,
  );
  showToast(isCopied || copyByCommand(text) ? message : failure);
}

/** Pages opened from a file and older web views have no clipboard of their own. */
function copyByCommand(text: string): boolean {
  const field = document.createElement("textarea");
  field.value = text;
  field.readOnly = true;
  field.style.cssText = "position: fixed; opacity: 0";
  document.body.append(field);
  field.select();
  const isCopied = document.execCommand("copy");
  field.remove();
  return isCopied;
}
