import { LaunchGameTrial, ListGameTrialProviders, ReadGameIncome } from "../../contract/home";
import { Refusal } from "../base/refusal";
import { anyone } from "../http/access";
import { answer, type Routes } from "../http/answer";

/** No provider is connected, so there is no hall to enter and no income to tell. */
export const gameTrialRoutes: Routes = async (app) => {
  answer(app, ListGameTrialProviders, listProviders, anyone);
  answer(app, ReadGameIncome, refuse);
  answer(app, LaunchGameTrial, refuse);
};

const listProviders = async () => ({
  items: [{ id: "provider-a", name: "试玩合作方", runtimeReady: false }],
});

async function refuse() {
  throw new Refusal("GAME_TRIAL_UNAVAILABLE", "接口待接入", { status: 503 });
}
