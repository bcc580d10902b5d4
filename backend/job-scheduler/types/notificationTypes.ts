/** Who is notified when a job ends, and after which runs (`AFTER`). */
export interface JobNotifications {
    eventLogLevel: number;
    emailLevel: number;
    emailOperator: string;
    pageLevel: number;
    pageOperator: string;
    netSendLevel: number;
    netSendOperator: string;
}

/** Who is notified of an alert, and how: a sum of `REACHED_BY` flags. */
export interface AlertNotification {
    operator: string;
    method: number;
}
