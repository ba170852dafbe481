export * from "./accounts";
export * from "./cases";
export * from "./growth";
export * from "./history";
export * from "./messages";
export * from "./money";
export * from "./tasks";
