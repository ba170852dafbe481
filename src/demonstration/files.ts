import type { Id } from "../../contract/common";
import type { Reply } from "../../contract/endpoint";
import type { AnnounceUpload, ConfirmUpload } from "../../contract/files";
import { newId, type SimulatedRequest } from "../client/demonstration";

/** Uploads are accepted and dropped: nobody else looks at the pictures. */
export const fileAnswers = {
  "POST /files/sts-credentials": (): Reply<typeof AnnounceUpload> => ({
    fileId: newId<"file">(),
    upload: { uploadToken: "" },
  }),
  "PUT /files/:id/content": () => ({}),
  "POST /files/:id/confirm": ({ id }: SimulatedRequest): Reply<typeof ConfirmUpload> => ({
    file: { id: (id ?? "") as Id<"file">, uploadStatus: "uploaded", scanStatus: "clean" },
  }),
};
