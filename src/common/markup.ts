// The server writes pages too, so `html` lives where both sides find it.
export { html, Markup, type MarkupValue } from "../../rules/markup";
