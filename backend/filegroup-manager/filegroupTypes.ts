/** A file group of a SQL Server database. All is text, as the server gives it. */
export interface Filegroup {
    name: string;
    kind: string;
    /** "1" for the one that new tables go to. */
    isDefault: string;
    isReadOnly: string;
    files: string;
    kilobytes: string;
}
