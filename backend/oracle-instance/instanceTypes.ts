/** An Oracle instance; what the login may not know is empty. */
export interface OracleInstance {
    name: string;
    host: string;
    version: string;
    status: string;
    openMode: string;
    role: string;
}
