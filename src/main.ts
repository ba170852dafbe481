/*
 * Collects the areas of the app, each a module's exported object, and hands them to startApp as
 * one ordered list. Apart from that call, nothing runs here but what the imported modules do while
 * loading. The look's style sheet is imported before the areas, so that sheets which they import
 * themselves, as messages does, follow it and win at equal specificity.
 */
import "./look/look.css";
import { activities } from "./activities/area";
import { admin } from "./admin/area";
import { applications } from "./applications/area";
import { chat } from "./chat/area";
import { account } from "./client/account";
import { formDrafts } from "./client/form-drafts";
import { commerce } from "./commerce/area";
import { demonstration } from "./demonstration/area";
import { detail } from "./detail/area";
import { discover } from "./discover/area";
import { disputes } from "./disputes/area";
import { growth } from "./growth/area";
import { hall } from "./hall/area";
import { messages } from "./messages/area";
import { mine } from "./mine/area";
import { pending } from "./pending/area";
import { personal } from "./personal/area";
import { promotion } from "./promotion/area";
import { publisher } from "./publisher/area";
import { publishing } from "./publishing/area";
import { review } from "./review/area";
import { settings } from "./settings/area";
import { signIn } from "./sign-in/area";
import { startApp } from "./start";
import { support } from "./support/area";
import { tasks } from "./tasks/area";
import { wallet } from "./wallet/area";
import { workspace } from "./workspace/area";

// The spread adds the demonstration area ahead of the rest when the flag is set; otherwise it
// spreads an empty array and the list begins with tasks.
startApp([
  ...(__DEMONSTRATION__ ? [demonstration] : []),

  // What all areas stand on
  tasks,
  account,
  signIn,

  // Finding and doing tasks
  hall,
  detail,
  applications,
  pending,

  // Publishing tasks
  publisher,
  workspace,
  review,
  publishing,
  promotion,

  // Other people
  chat,
  discover,

  // What is the user's own
  mine,
  messages,
  support,
  disputes,
  activities,
  wallet,
  personal,
  settings,
  commerce,
  growth,

  // Running the platform
  admin,

  // Fills in what was typed, once all others have drawn
  formDrafts,
]);
