/** When a job runs, in the Agent's own numbers. `FREQUENCY` and the constants next to it explain them. */
export interface ScheduleTimes {
    type: number;
    interval: number;
    subdayType: number;
    subdayInterval: number;
    relativeInterval: number;
    recurrence: number;
    startDate: number;
    endDate: number;
    startTime: number;
    endTime: number;
}

export interface Schedule extends ScheduleTimes {
    /** The server's number, or a name of our own for a new schedule. */
    key: string;
    name: string;
    enabled: boolean;
    /** How many jobs use the schedule. */
    jobs: number;
    /** The next run by the server's clock, which the Agent updates every 20 minutes. */
    next?: string;
}
