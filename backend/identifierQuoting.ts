/** The quote character is doubled inside the name, so that no name can end its own quotes. */
export const quoteIdentifier = (name: string, quote: '"' | "`" = '"'): string => quote + name.replaceAll(quote, quote + quote) + quote;
