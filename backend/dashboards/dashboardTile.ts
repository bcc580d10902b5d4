export interface DashboardTile {
    /** "note" among others. */
    tileType?: string;
}

export const isQueryBackedTile = ({ tileType }: DashboardTile): boolean => tileType !== "note";
