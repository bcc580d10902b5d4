/** Sizes are bytes, and empty where the login may not know them. */
export interface Tablespace {
    name: string;
    contents: string;
    status: string;
    bytes: string;
    freeBytes: string;
}
