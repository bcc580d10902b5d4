import type { AlertNotification } from "./notificationTypes.ts";

export interface Alert {
    name: string;
    enabled: boolean;
    /** An alert responds to one message or to all of a severity; the other value is 0. */
    message: number;
    severity: number;
    /** The condition of an alert on a performance counter: "SQLServer:Databases|Log Growths|Shop|>|100". */
    condition: string;
    /** Limits the alert to this database, and to messages that contain the keyword. */
    database: string;
    keyword: string;
    /** The shortest time between two responses, in seconds. */
    delay: number;
    /** The job that the alert starts. */
    job: string;
    notifications: AlertNotification[];
    count: number;
    last?: string;
}
