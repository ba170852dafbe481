/** A small HTML page for the return from a provider. Nothing is escaped: pass nothing that a user has written. */
export function outsidePage(title: string, text: string, controls: string): string {
  return `<!doctype html>
<html lang="zh-CN">
<meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1">
<title>${title}</title>
<style>
body { display: grid; place-content: center; gap: 12px; min-height: 90vh; margin: 0 24px; background: #f7f5f2; color: #211b18; font: 15px/1.5 system-ui, sans-serif; text-align: center }
h1 { margin: 0; font-size: 28px }
p { margin: 0 0 12px; color: #6f655e }
form { display: grid; gap: 12px }
:is(a, button, input) { padding: 12px 32px; border: 0; border-radius: 12px; background: #fff; color: inherit; font: inherit; text-align: center; text-decoration: none }
.main { background: #c4411d; color: #fff; font-weight: 600 }
</style>
<h1>${title}</h1>
<p>${text}</p>
${controls}
</html>
`;
}

/** Closes the window that the app has opened; where the app itself came here, the link leads back. */
export const WAY_BACK = `<a class="main" href="/" onclick="window.close()">返回榕帆集</a>`;
