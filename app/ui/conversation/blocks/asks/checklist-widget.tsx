import { Button } from '../../../controls/button.tsx';
import { useDraftState } from '../../../controls/hooks/use-draft.ts';
import { ControlLabel } from '../control-label.tsx';
import { ProgressBar } from '../progress-bar.tsx';
import { StatusCircle } from '../status-circle.tsx';
import type { WidgetProps } from './widget.ts';
import { withToggled } from './widget.ts';

export function ChecklistWidget({ block: { items }, draftKey, submit, busy }: WidgetProps<'checklist'>) {
  const [checked, changeChecked] = useDraftState(`${draftKey}.checked`, (draft) =>
    items.flatMap(({ done }, place) => ((Array.isArray(draft) ? draft.includes(place) : done) ? [place] : [])),
  );
  const head = `${checked.length} of ${items.length} completed`;

  function send(places: number[]): void {
    const texts = (done: boolean) =>
      items.filter((_, place) => places.includes(place) === done).map(({ text }) => text);
    void submit({ checked: texts(true), open: texts(false) });
  }

  function tick(place: number): void {
    const places = withToggled(checked, place);
    changeChecked(() => places);
    if (places.length === items.length) send(places);
  }

  return (
    <>
      <small>{head}</small>
      <ProgressBar label={head} share={checked.length / (items.length || 1)} />
      <div>
        {items.map(({ text }, place) => (
          // biome-ignore lint/a11y/useSemanticElements: the whole row is the box.
          <button
            key={place}
            type="button"
            class="line tick"
            role="checkbox"
            aria-checked={checked.includes(place)}
            disabled={busy}
            onClick={() => tick(place)}
          >
            <StatusCircle status={checked.includes(place) ? 'done' : 'todo'} />
            <ControlLabel text={text} />
          </button>
        ))}
      </div>
      {/* Also with every item checked: the list may have come so, or its sending may have failed. */}
      {checked.length > 0 && (
        <div>
          <Button disabled={busy} onClick={() => send(checked)}>
            Done
          </Button>
        </div>
      )}
    </>
  );
}
