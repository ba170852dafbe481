/**
 * Chat apps and phone shells show a page in a web view, which has one window and drops downloads. Some name themselves;
 * on Apple's devices only a browser calls itself Safari. A browser that is taken for one pays in place, which works too.
 */
export const isWebView = () =>
  /; wv\)|ArkWeb|AliApp|Mac OS X.*AppleWebKit(?!.*Safari)/.test(navigator.userAgent);

/** Also WeChat's browser on a computer */
export const isInsideWechat = () => /MicroMessenger/i.test(navigator.userAgent);
