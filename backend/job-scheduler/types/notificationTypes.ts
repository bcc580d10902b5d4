/** Who is told of a job's end, and after which runs (`AFTER`). */
export interface JobNotifications {
    eventLogLevel: number;
    emailLevel: number;
    emailOperator: string;
    pageLevel: number;
    pageOperator: string;
    netSendLevel: number;
    netSendOperator: string;
}

/** Who is told of an alert, and how: a sum of `REACHED_BY`. */
export interface AlertNotification {
    operator: string;
    method: number;
}
