/** Sizes are in bytes, and empty if the login may not see them. */
export interface Tablespace {
    name: string;
    contents: string;
    status: string;
    bytes: string;
    freeBytes: string;
}
