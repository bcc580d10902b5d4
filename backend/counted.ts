/** "1 row", "3,000 rows". A plural that takes more than an "s" is given. */
export const counted = (count: number, one = "row", several = `${one}s`): string =>
    `${count.toLocaleString("en")} ${count === 1 ? one : several}`;
