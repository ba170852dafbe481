/**
 * Chat apps and phone shells show a page in a web view, which has one window and drops downloads. Android's names itself;
 * on Apple's devices only a browser calls itself Safari.
 */
export const isWebView = () => /; wv\)|Mac OS X.*AppleWebKit(?!.*Safari)/.test(navigator.userAgent);
