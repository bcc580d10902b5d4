export interface Operator {
    name: string;
    enabled: boolean;
    email: string;
    pager: string;
    /** A sum of days: 1 for Sunday up to 64 for Saturday. */
    pagerDays: number;
}
