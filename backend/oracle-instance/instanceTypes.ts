/** An Oracle instance. Values that the login may not see are empty. */
export interface OracleInstance {
    name: string;
    host: string;
    version: string;
    status: string;
    openMode: string;
    role: string;
}
