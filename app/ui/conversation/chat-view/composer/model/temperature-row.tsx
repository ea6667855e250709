import { useEffect, useState } from 'preact/hooks';
import { Button } from '../../../../controls/button.tsx';

const explanation =
  'Thinking comes first, so a temperature goes only where it costs none: to the API and local models that take one. Claude and Codex keep their own setting – older Claude models take one only without thinking, the newer ones none, Codex not at all; there the agent varies its drafts.';

interface TemperatureRowProps {
  value: number | undefined;
  /** False when it could not be saved. */
  onSave(value: number | undefined): Promise<boolean>;
}

export function TemperatureRow({ value, onSave }: TemperatureRowProps) {
  const [shown, setShown] = useState(value);
  useEffect(() => setShown(value), [value]);

  async function save(next: number | undefined): Promise<void> {
    setShown(next);
    if (!(await onSave(next))) setShown(value);
  }

  return (
    <div class="temperature-row line" title={explanation}>
      <small>Temperature</small>
      <input
        type="range"
        class="grow"
        aria-label="Temperature"
        aria-valuetext={shown === undefined ? 'Auto' : undefined}
        min={0}
        max={1}
        step={0.1}
        value={shown ?? 0.5}
        onInput={(event) => setShown(event.currentTarget.valueAsNumber)}
        onChange={(event) => save(event.currentTarget.valueAsNumber)}
        // A press on the resting thumb changes nothing, and still means that value.
        onClick={(event) => shown === undefined && save(event.currentTarget.valueAsNumber)}
      />
      <output>{shown?.toFixed(1) ?? 'Auto'}</output>
      <Button variant="ghost" disabled={shown === undefined} onClick={() => save(undefined)}>
        Auto
      </Button>
    </div>
  );
}
