import { SHORTEST_APPEAL } from "../../contract/choices";

/** Without a server, what an appeal still lacks is named one by one. */
export function appealFault(category: string, description: string, pictureCount: number): string | undefined {
  if (!category) return "请选择申诉理由";
  if (description.length < SHORTEST_APPEAL) return `请填写至少${SHORTEST_APPEAL}个字的申诉说明`;
  if (pictureCount === 0) return "请至少上传1张补充证据截图";
}
