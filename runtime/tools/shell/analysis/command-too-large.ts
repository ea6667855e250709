/** A few characters can stand for a text that fills the memory. What a command does is then anybody's guess. */
export class CommandTooLarge extends Error {}

const maxEffort = 1_000_000;

/** Counts what the analysis of one command reads and writes, roughly in characters, and ends it at a bound. */
export function countEffort(): (amount: number) => void {
  let spent = 0;
  return (amount) => {
    spent += amount;
    if (spent > maxEffort) throw new CommandTooLarge();
  };
}
