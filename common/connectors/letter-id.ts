/** How agents name a letter by the id that its mailbox gave it: two mailboxes may number theirs alike. */
export function letterId(mailbox: string, id: string): string {
  return mailboxOfLetter(id) === undefined ? `${mailbox}:${id}` : id;
}

/** Nothing for an id from before they named their mailbox. */
export function mailboxOfLetter(id: string): string | undefined {
  return /^([a-z][a-z0-9-]{0,23}):./.exec(id)?.[1];
}
