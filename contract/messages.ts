export * from "./content";
export * from "./conversations";
export * from "./discover";
export * from "./notifications";
export * from "./reports";
export * from "./support";
