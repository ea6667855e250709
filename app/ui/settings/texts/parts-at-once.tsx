import { clamp } from '../../../../common/clamp.ts';
import { partsAtOnceRange } from '../../../../common/settings/defaults.ts';
import { PxStepper } from '../../controls/fields/px-stepper.tsx';
import { SettingsGroup } from '../../controls/layout/group.tsx';
import { SettingsRow } from '../../controls/layout/settings-row.tsx';
import { pcText } from '../../foundation/pc-text.ts';
import { saveSettings } from '../save-settings.ts';
import { canEditSettings } from '../settings-lock.ts';

const { min, max } = partsAtOnceRange;

export function PartsAtOnce({ count }: { count: number }) {
  function commit(wanted: number): number {
    const next = canEditSettings() ? clamp(Math.round(wanted), min, max) : count;
    if (next !== count) void saveSettings({ ai: { partsAtOnce: next } });
    return next;
  }

  return (
    <SettingsGroup
      title="Parts at once"
      hint={pcText(
        'An agent can split its work into parts of itself that run side by side. This many run at once per agent (1–100); more wait for one to end. Each part is its own AI session: while this PC is low on memory, a part waits before it starts.',
      )}
    >
      <SettingsRow label="Parts per agent at once">
        <PxStepper label="Parts per agent at once" value={count} min={min} max={max} unit="" onCommit={commit} />
      </SettingsRow>
    </SettingsGroup>
  );
}
