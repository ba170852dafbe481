import { pageOfViews } from "../shell/views";

/** The two wallets: what is in them, where it came from, and the forms that move it. */
export const walletPage = pageOfViews("walletPage");
