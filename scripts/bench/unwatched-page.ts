import type { Browser, CDPSession } from "@playwright/test";

/**
 * A browser profile of its own, for pages that no debugger watches. Playwright turns it on in each of its pages
 * (`Runtime.enable`), and V8 then parses the app's whole script twice more: no user waits for that.
 */
export async function newProfile(browser: Browser) {
  const control = await browser.newBrowserCDPSession();
  const { browserContextId } = await control.send("Target.createBrowserContext");
  return {
    async openPage() {
      const { targetId } = await control.send("Target.createTarget", {
        url: "about:blank",
        browserContextId,
      });
      const { sessionId } = await control.send("Target.attachToTarget", { targetId });
      return {
        send: sender(control, sessionId),
        close: () => control.send("Target.closeTarget", { targetId }),
      };
    },
    close: () => control.send("Target.disposeBrowserContext", { browserContextId }),
  };
}

let lastId = 0;

/** Commands to a page travel inside messages of the browser's own session. */
function sender(control: CDPSession, sessionId: string) {
  const send = (method: string, params: object = {}) =>
    new Promise((resolve, reject) => {
      const id = ++lastId;
      control.on("Target.receivedMessageFromTarget", function take({ message }) {
        const reply = JSON.parse(message);
        if (reply.id !== id) return;
        control.off("Target.receivedMessageFromTarget", take);
        if (reply.error) reject(new Error(`${method}: ${reply.error.message}`));
        else resolve(reply.result);
      });
      const message = JSON.stringify({ id, method, params });
      control.send("Target.sendMessageToTarget", { sessionId, message }).catch(reject);
    });
  return send as CDPSession["send"];
}
