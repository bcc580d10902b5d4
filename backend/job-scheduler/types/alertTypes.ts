import type { AlertNotification } from "./notificationTypes.ts";

export interface Alert {
    name: string;
    enabled: boolean;
    /** It answers one message or all of a severity; the other is 0. */
    message: number;
    severity: number;
    /** "SQLServer:Databases|Log Growths|Shop|>|100", for one that watches a counter. */
    condition: string;
    /** Only for this database, and only for texts that contain the keyword. */
    database: string;
    keyword: string;
    /** Between two answers, in seconds. */
    delay: number;
    /** What it starts. */
    job: string;
    notifications: AlertNotification[];
    count: number;
    last?: string;
}
