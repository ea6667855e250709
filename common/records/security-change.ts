export interface ChangeAuthor {
  kind: 'agent' | 'person' | 'phone' | 'colleague' | 'other';
  id?: string;
  name: string;
}

export interface SecurityChange {
  at: number;
  field: string;
  by: ChangeAuthor;
  from: string;
  to: string;
  /** The full length of a text that was cut. */
  fromLength?: number;
  toLength?: number;
  /** On the newest entry: how many the log has dropped so far. */
  evictedTotal?: number;
}

/** The names of authors that are nobody known, as the log keeps them. */
export const unknownAuthors = {
  settingsFile: 'settings.json or a linked PC',
  textFile: 'An edit of the file (an agent, an editor or a script)',
  command: 'A command on this PC (ot or a script, no agent named)',
  whileAway: 'While Tamsel was not running',
};
