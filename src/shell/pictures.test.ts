// @vitest-environment happy-dom
import { expect, test } from "vitest";
import { draw } from "../common/draw";
import { html } from "../common/markup";
import { startAvatars } from "./pictures";

test.each(["", "chat-avatar"])(
  "a broken avatar of the class '%s' is hidden until another picture is there, and never drawn as it is",
  (name) => {
    startAvatars();
    const say = (words: string) => {
      draw(document.body, html`<i class="avatar"><img class="${name}" src="/gone.png"></i>${words}`);
      return document.querySelector("img");
    };
    const broken = say("你好");
    // This event does not bubble. It still reaches the listeners on `document`, because they are
    // registered for the capture phase.
    broken?.dispatchEvent(new Event("error"));
    expect(broken?.matches(".missing")).toBe(true);
    broken?.dispatchEvent(new Event("load"));
    expect(broken?.matches(".missing")).toBe(false);
    // The load has just taken the mark away, so the picture must break again before the redraw
    // below is tried on a marked element.
    broken?.dispatchEvent(new Event("error"));
    expect(say("在吗")).not.toBe(broken);
  },
);
