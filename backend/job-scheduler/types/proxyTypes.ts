/** An account that steps can run as. */
export interface Proxy {
    id: number;
    name: string;
    enabled: boolean;
    credential: string;
    description: string;
    /** The kinds of steps that may use the proxy, and the logins whose jobs may. */
    subsystems: string[];
    logins: string[];
}
