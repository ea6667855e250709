/** What a colour says; always shown together with a word. */
export type Tone = 'default' | 'info' | 'ok' | 'warn' | 'error';
