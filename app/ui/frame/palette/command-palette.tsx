import { useSearchData } from '../../settings/search/search-settings.ts';
import '../../controls/layout/list-heading.css';
import '../../controls/menus/menu-item.css';
import './command-palette.css';
import { untracked } from '@preact/signals';
import { Fragment } from 'preact';
import { useLayoutEffect, useMemo, useState } from 'preact/hooks';
import { listPart } from '../../../../common/list-part.ts';
import { IconButton } from '../../controls/button.tsx';
import { classes } from '../../controls/classes.ts';
import { EmptyState } from '../../controls/empty-state.tsx';
import { Icon } from '../../controls/icon.tsx';
import { Sheet } from '../../controls/layers/dialog.tsx';
import { SearchMarks } from '../../controls/search-marks.tsx';
import { storeLoaded } from '../../data/load/store-state.ts';
import { workStopped } from '../../data/work-state.ts';
import { compactLayout } from '../../foundation/layout.ts';
import { paletteOpen } from '../../foundation/page-signals.ts';
import { withMore } from './found-entries.ts';
import { paletteEntries, settingsContentEntries } from './palette-entries.ts';
import { type PaletteEntry, rankEntries } from './rank-entries.ts';
import { useFoundContent } from './use-found-content.ts';

const rankedAtOnce = 40;
const listId = 'palette-results';
const rowId = (index: number) => `palette-row-${index}`;
const close = () => (paletteOpen.value = false);

export function CommandPalette() {
  if (!paletteOpen.value) return null;
  return (
    <Sheet open onClose={close} label="Search and commands" class="palette" width={560}>
      <Search />
    </Sheet>
  );
}

function Search() {
  const [typed, setTyped] = useState('');
  const [chosen, choose] = useState<{ at: number; id?: string }>({ at: 0 });
  const [count, setCount] = useState(rankedAtOnce);
  // The rows stay where they are while chats move.
  const entries = useMemo(() => untracked(paletteEntries), [storeLoaded.value, workStopped.value]);
  const query = typed.trim();
  useSearchData(query);
  const found = useFoundContent(query);
  // Found content comes later, so it stands behind the rest and moves nothing that may be pressed.
  const { items, more } = listPart(rankEntries(entries, query, settingsContentEntries(query)), count);
  const rows = [...withMore(items, more ? () => setCount(count + rankedAtOnce) : undefined), ...found.entries];
  // The chosen row stays the one that Enter opens while others are found above it.
  const known = rows.findIndex(({ id }) => id === chosen.id);
  const selected = known < 0 ? Math.min(chosen.at, Math.max(rows.length - 1, 0)) : known;
  const select = (at: number) => choose({ at, id: rows[at]?.id });
  useLayoutEffect(() => select(selected), [selected, rows[selected]?.id]);
  useLayoutEffect(
    () => document.getElementById(rowId(selected))?.scrollIntoView({ block: 'nearest' }),
    [selected, query],
  );

  function type(text: string): void {
    setTyped(text);
    if (text.trim() === query) return;
    choose({ at: 0 });
    setCount(rankedAtOnce);
  }

  function onKeyDown(event: KeyboardEvent): void {
    const step = { ArrowDown: 1, ArrowUp: rows.length - 1, Enter: 0 }[event.key];
    if (step === undefined) return;
    event.preventDefault();
    if (event.key === 'Enter') open(rows[selected]);
    else select((selected + step) % rows.length || 0);
  }

  return (
    <>
      <div class="search line">
        {compactLayout.value ? (
          <IconButton icon="arrow-left" label="Close" onClick={close} />
        ) : (
          <Icon name="magnifying-glass" />
        )}
        <input
          class="grow"
          autofocus
          role="combobox"
          aria-label="Search commands"
          aria-expanded={rows.length > 0}
          aria-controls={listId}
          aria-activedescendant={rows[selected] && rowId(selected)}
          placeholder="Search"
          autocomplete="off"
          spellcheck={false}
          value={typed}
          onInput={(event) => type(event.currentTarget.value)}
          onKeyDown={onKeyDown}
        />
      </div>
      <div id={listId} class="results" role="listbox" aria-label="Results" tabIndex={-1}>
        {rows.map((entry, index) => (
          <Fragment key={entry.id}>
            {entry.group !== rows[index - 1]?.group && (
              <div class="list-heading" aria-hidden="true">
                {entry.group}
              </div>
            )}
            {/* biome-ignore lint/a11y/useKeyWithClickEvents: the field takes the keys. */}
            <div
              id={rowId(index)}
              class={classes('menu-item', index === selected && 'active')}
              role="option"
              tabIndex={-1}
              aria-selected={index === selected}
              onMouseMove={() => select(index)}
              onClick={() => open(entry)}
            >
              <Icon name={entry.icon} />
              <span class="grow ellipsis">
                <SearchMarks text={entry.label} query={query} />
              </span>
              {entry.hint && <kbd class="ellipsis">{entry.hint}</kbd>}
            </div>
          </Fragment>
        ))}
      </div>
      {(found.error || (rows.length === 0 && !found.waiting)) && <EmptyState>{found.error ?? 'No results'}</EmptyState>}
    </>
  );
}

function open(entry: PaletteEntry | undefined): void {
  if (!entry) return;
  if (!entry.staysOpen) close();
  entry.run();
}
