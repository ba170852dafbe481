/*
 * Answers anyone with a fixed list of one trial provider, marked as not ready to run.
 */
import { ListGameTrialProviders } from "../../contract/home";
import { anyone } from "../access";
import { answer, type Routes } from "../answer";

export const gameTrialRoutes: Routes = async (app) => {
  answer(
    app,
    ListGameTrialProviders,
    async () => ({
      items: [{ id: "provider-a", name: "试玩合作方", runtimeReady: false }],
    }),
    anyone,
  );
};
