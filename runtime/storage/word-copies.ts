// Where `kv` holds copies of what agents have read or were told. No stored file is kept for their sake.

/** How the items of an agent's thread were worded. */
export const wordings = 'context-wording';
/** With what an engine's session began. */
export const starts = 'session-start';
/** What was deleted, until nothing that models read holds it any more. */
export const forgettingNamespace = 'chats.forgetting';

/** The same for notes. */
export const forgettingNotes = 'memory.forgetting';

export const wordCopies = [wordings, starts, forgettingNamespace, forgettingNotes];
