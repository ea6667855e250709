/**
 * Matches one sign of a script that puts no blanks between words, such as Chinese, Japanese and Thai, in an expression with
 * the flag `u`.
 */
export const unpartedSign = String.raw`[\p{scx=Han}\p{scx=Hira}\p{scx=Kana}\p{sc=Thai}\p{sc=Lao}\p{sc=Khmr}\p{sc=Mymr}]`;
