/** When a job runs, in the Agent's own numbers: `FREQUENCY` and its neighbours say what they mean. */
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
    /** The server's number, or a name of our own for one that isn't there yet. */
    key: string;
    name: string;
    enabled: boolean;
    /** How many jobs run by it. */
    jobs: number;
    /** By the server's clock; renewed every 20 minutes. */
    next?: string;
}
