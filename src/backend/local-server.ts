/** The server of a page that is opened from a file, unless the build or its address names another. */
export const LOCAL_API_BASE = "http://127.0.0.1:3100/api/v1";
