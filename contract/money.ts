export * from "./benefits";
export * from "./commerce";
export * from "./wallet";
