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
