interface Section {
  heading: string;
  paragraphs: string[];
}

/** "二、审核" or "2. 审核", but not "1.5元起" */
const HEADING = /^(?:[一二三四五六七八九十]+、|\d+(?:、|\.(?!\d)))\s*(.+)$/;

/** A rule's plain text under its numbered headings. No line is lost: a heading without text is a paragraph. */
export function ruleSections(text: string): Section[] {
  const lines = text
    .split("\n")
    .map((line) => line.trim())
    .filter(Boolean);
  const sections: Section[] = [];
  for (const [index, line] of lines.entries()) {
    const next = lines[index + 1];
    const heading = next && !HEADING.test(next) && HEADING.exec(line)?.[1];
    if (heading || sections.length === 0) sections.push({ heading: heading || "规则说明", paragraphs: [] });
    if (!heading) sections[sections.length - 1]?.paragraphs.push(line);
  }
  return sections.length > 0 ? sections : [{ heading: "规则说明", paragraphs: ["规则内容暂未填写"] }];
}
