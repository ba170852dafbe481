import { ListGameTrialProviders } from "../../contract/home";
import { anyone } from "../access";
import type { Routes } from "../app";

export const gameTrialRoutes: Routes = async (app) => {
  app.get("/game-trials/providers", { schema: ListGameTrialProviders, ...anyone }, async () => ({
    items: [{ id: "provider-a", name: "试玩合作方", runtimeReady: false }],
  }));
};
