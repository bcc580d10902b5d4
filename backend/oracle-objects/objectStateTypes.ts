/** An object that doesn't compile. */
export interface InvalidObject {
    owner: string;
    name: string;
    kind: string;
}
