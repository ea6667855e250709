import { useEffect, useRef } from 'preact/hooks';
import { modeCards } from '../../../common/security/security-modes.ts';
import type { SecurityMode } from '../../../common/security/security-settings.ts';
import { securityModes } from '../../../common/security/security-settings.ts';
import { Button } from '../controls/button.tsx';
import { Callout } from '../controls/callout.tsx';
import { RadioRow } from '../controls/choices/checkbox.tsx';

export function ModeChoice({ chosen, onChange }: { chosen: SecurityMode; onChange(mode: SecurityMode): void }) {
  return (
    <div class="stack modes" role="radiogroup" aria-label="How far may your team go?">
      <div>
        <b>How far may your team go?</b>
        <small>You can change this later in Settings › Security.</small>
      </div>
      {securityModes.map((mode) => (
        <RadioRow
          key={mode}
          name="mode"
          label={modeCards[mode].title}
          hint={modeCards[mode].summary}
          checked={mode === chosen}
          onChange={() => onChange(mode)}
        />
      ))}
    </div>
  );
}

/** Shown once to whoever would start in Secure without having chosen it. */
export function SecureNote({ disabled, onTrust }: { disabled: boolean; onTrust(): void }) {
  const note = useRef<HTMLDivElement>(null);
  useEffect(() => void note.current?.scrollIntoView({ block: 'center' }), []);
  return (
    <div ref={note} role="alert">
      <Callout>
        <div class="stack">
          <p>
            Secure: your team asks you before many steps and can't do everything on its own. You can switch any time in
            Settings › Security.
          </p>
          <div>
            <Button disabled={disabled} onClick={onTrust}>
              Start with Trust AI
            </Button>
          </div>
        </div>
      </Callout>
    </div>
  );
}
