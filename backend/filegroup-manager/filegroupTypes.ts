/** A file group of a SQL Server database. All values are texts, as the server returns them. */
export interface Filegroup {
    name: string;
    kind: string;
    /** "1" for the file group of new tables. */
    isDefault: string;
    isReadOnly: string;
    files: string;
    kilobytes: string;
}
