import { api } from "../backend/api";
import { remote } from "../backend/remote";

/** Banners, entries and announcements of the home screen */
export const homeConfig = remote(async () => (await api("GET /ui/home-config")).config, null, {
  isPublic: true,
});
