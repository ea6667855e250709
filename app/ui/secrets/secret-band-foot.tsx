import type { ComponentChildren } from 'preact';
import { classes } from '../controls/classes.ts';

export interface FootLine {
  text: string;
  tone?: 'ok' | 'error';
}

export const storedEncrypted: FootLine = { text: 'Stored encrypted; agents use it by its handle' };

export function SecretBandFoot({ line: { text, tone }, children }: { line: FootLine; children: ComponentChildren }) {
  return (
    <>
      <div class="line wrap">{children}</div>
      <small role="status" class={classes('secret-foot', tone && `toned tone-${tone}`)}>
        {text}
      </small>
    </>
  );
}
