import { html } from "../common/markup";
import type { View } from "../shell/views";

const sections = {
  "一、适用范围": "本须知适用于你在本任务中查看或导出的会员编号、提交文字和验证图片。",
  "二、允许用途": "上述资料只能用于本任务的审核、结算、复审和申诉举证。",
  "三、禁止行为": "不得公开、转发或出售，不得用于营销，也不得借此私下联系会员。",
  "四、安全保管": "请妥善保管导出文件，只让必要的人员接触；核对完成后及时删除本地副本。",
  "五、违规处理": "平台会记录查看和导出行为；发现违规使用的，可暂停任务、关闭发布权限或冻结账号。",
};

export const privacyNotice: View = {
  kind: "export-privacy",
  title: "隐私保护须知",
  draw: () => html`<p class="note"><span><b>严禁传播或挪用会员提交的信息与验证资料</b><br>每次导出及导出账号都会被记录。违规使用将失去发布权限，平台将配合有关部门处理。</span></p>
<div class="card stack">${Object.entries(sections).map(([heading, text]) => html`<section><h2>${heading}</h2><p class="fine">${text}</p></section>`)}</div>
<p class="workspace-note">继续导出即表示你已阅读并同意遵守本须知。</p>`,
};
