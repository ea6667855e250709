import { modeCards } from '../../../common/security/security-modes.ts';
import type { SecurityMode } from '../../../common/security/security-settings.ts';
import { securityModes } from '../../../common/security/security-settings.ts';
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
