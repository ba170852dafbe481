export * from "./home";
export * from "./invites";
export * from "./rewards";
