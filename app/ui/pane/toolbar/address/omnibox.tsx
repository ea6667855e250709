import type { RefObject } from 'preact';
import { useId, useRef, useState } from 'preact/hooks';
import { displayUrl } from '../../../../../common/web-address.ts';
import { classes } from '../../../controls/classes.ts';
import { Icon } from '../../../controls/icon.tsx';
import type { IconName } from '../../../controls/icon-names.ts';
import { Popover } from '../../../controls/layers/popover.tsx';
import { windowBrowser } from '../../websites/websites-here.ts';
import { AddressForm } from './address-form.tsx';
import { buildSuggestions, type OpenWebsite, type Suggestion } from './suggestions.ts';
import '../../../controls/menus/menu-item.css';
import './omnibox.css';

interface OmniboxProps {
  form: RefObject<HTMLFormElement | null>;
  value: string;
  problem?: string;
  onChange(text: string): void;
  /** The websites that can be gone to in place of another load. */
  openWebsites(): OpenWebsite[];
  onSubmit(): void;
  onChoose(suggestion: Suggestion): void;
  onEscape?(): void;
  onLeave?(): void;
}

const icons: Record<Suggestion['kind'], IconName> = {
  go: 'globe',
  search: 'magnifying-glass',
  tab: 'app-window',
  history: 'clock',
};

const pastSearched = 40;
const noOffers = { typed: '', list: [] as readonly Suggestion[], active: 0, moved: false };

/** The address field, with what the typed text may mean. */
export function Omnibox(props: OmniboxProps) {
  const { form, value, problem, onChange, openWebsites, onSubmit, onChoose, onEscape, onLeave } = props;
  const id = useId();
  const [offers, setOffers] = useState(noOffers);
  const asked = useRef(0);
  const { typed, list, active, moved } = offers;

  async function offer(text: string): Promise<void> {
    const request = ++asked.current;
    if (!windowBrowser || !text.trim()) return setOffers(noOffers);
    const query = { query: text.trim(), limit: pastSearched };
    const history = await windowBrowser.history(query).catch(() => []);
    if (request !== asked.current) return;
    setOffers({
      ...noOffers,
      typed: text,
      list: buildSuggestions(text, { history, tabs: openWebsites(), now: Date.now() }),
    });
  }

  function close(): void {
    asked.current++;
    setOffers(noOffers);
  }

  function choose(chosen: Suggestion): void {
    close();
    onChoose(chosen);
  }

  function submit(): void {
    const chosen = list[active];
    // Whoever types fast presses Enter before the list has followed.
    const isLate = typed !== value;
    const isMeant = moved || ['go', 'search'].includes(list[0]?.kind ?? '') || list[1]?.kind === 'search';
    close();
    if (chosen && isMeant && !isLate) onChoose(chosen);
    else onSubmit();
  }

  function onKeyDown(event: KeyboardEvent): void {
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
    // The open list takes its own Escape.
    if (event.key === 'Escape') onEscape?.();
    if (!step) return;
    event.preventDefault();
    if (list.length > 0) setOffers({ typed, list, active: (active + step + list.length) % list.length, moved: true });
    else if (step > 0) void offer(value);
  }

  return (
    <>
      <AddressForm
        form={form}
        aria-label="Website address"
        placeholder="Search or enter address"
        role="combobox"
        aria-expanded={list.length > 0}
        aria-autocomplete="list"
        aria-controls={list.length > 0 ? id : undefined}
        aria-activedescendant={list.length > 0 ? `${id}-${active}` : undefined}
        problem={problem}
        value={value}
        onChange={(text) => {
          onChange(text);
          void offer(text);
        }}
        onFocus={(event) => event.currentTarget.select()}
        onKeyDown={onKeyDown}
        onSubmit={submit}
        onLeave={() => {
          close();
          onLeave?.();
        }}
      />
      <Popover
        open={list.length > 0}
        anchor={form.current}
        returnFocusTo={null}
        onClose={close}
        role="listbox"
        label="Suggestions"
        class="menu omnibox-list"
        width={form.current?.offsetWidth}
      >
        {/* biome-ignore lint/a11y/noStaticElementInteractions: the field keeps the focus. */}
        <div id={id} role="presentation" onMouseDown={(event) => event.preventDefault()}>
          {list.map((one, place) => (
            <button
              key={`${one.kind} ${one.url}`}
              id={`${id}-${place}`}
              type="button"
              role="option"
              aria-selected={place === active}
              tabIndex={-1}
              class={classes('menu-item', place === active && 'active')}
              onPointerMove={() => place !== active && setOffers({ typed, list, active: place, moved })}
              onClick={() => choose(one)}
            >
              <Icon name={icons[one.kind]} size={16} />
              <span class="ellipsis">{one.kind === 'go' ? displayUrl(one.url) : one.title || displayUrl(one.url)}</span>
              <small class="ellipsis grow">{noteOf(one)}</small>
            </button>
          ))}
        </div>
      </Popover>
    </>
  );
}

function noteOf({ kind, url }: Suggestion): string {
  if (kind === 'history') return displayUrl(url).replace(/[?#].*$/, '');
  return { go: 'Open', search: 'Google search', tab: 'Switch to this tab' }[kind];
}
