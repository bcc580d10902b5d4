/** Each half is VALID, INVALID, or missing. */
export interface PackageState {
    owner: string;
    name: string;
    specification: string;
    body: string;
}
