import { pageOfViews } from "../shell/views";

/** The page of all that a publisher does: his lists, the form, a task's management center, the planners. */
export const publisherPage = pageOfViews("publisherPage");
