import type { ComponentChildren } from 'preact';

export interface FootLine {
  text: string;
  tone?: 'ok' | 'error';
}

export const storedEncrypted: FootLine = { text: 'Stored encrypted; agents use it by its handle' };

export function SecretBandFoot({ line: { text, tone }, children }: { line: FootLine; children: ComponentChildren }) {
  return (
    <>
      <div class="line wrap">{children}</div>
      <small role="status" class={tone && `toned tone-${tone}`}>
        {text}
      </small>
    </>
  );
}
