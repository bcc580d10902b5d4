import { DelimitedReader } from "./delimitedReader.ts";
import type { RowReader, RowTaker } from "./fileRow.ts";
import { textPieces } from "./fileText.ts";
import type { FileForm } from "./importTypes.ts";

/** Gives all rows of a file to `take`, and says after each piece how many bytes of the file have been read. */
export async function* readRows(file: string, form: FileForm, take: RowTaker): AsyncGenerator<number> {
    switch (form.kind) {
        case "delimited": {
            const reader: RowReader = new DelimitedReader(form.delimiter, take);
            for await (const { text, read } of textPieces(file, form.encoding)) {
                reader.write(text);
                yield read;
            }
            reader.end();
            break;
        }
        default:
            throw new Error("Only files with delimiters can be read so far.");
    }
}
