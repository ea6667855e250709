import { useLayoutEffect, useRef, useState } from 'preact/hooks';
import { IconButton } from '../../controls/button.tsx';
import { TextInput } from '../../controls/fields/text-field.tsx';
import { closeFind, findRequest } from '../tabs/tab-asks.ts';
import { tellBrowser, type WebsiteHere, websiteOf } from '../websites/websites-here.ts';

/** The next search begins with it, whichever the tab. */
let lastFindText = '';

/** Stands in the address's place. */
export function FindBar({ tab }: { tab: WebsiteHere }) {
  const input = useRef<HTMLInputElement>(null);
  const [text, setText] = useState(lastFindText);
  const found = websiteOf(tab)?.find;
  const id = tab.tab;

  useLayoutEffect(() => {
    if (lastFindText) find(lastFindText);
    return () => void tellBrowser({ action: 'find-stop', id });
  }, [id]);
  useLayoutEffect(() => {
    input.current?.focus();
    input.current?.select();
  }, [findRequest.value]);

  function find(wanted: string, further: { next?: true; forward?: boolean } = {}): void {
    lastFindText = wanted;
    setText(wanted);
    void tellBrowser({ action: 'find', id, text: wanted, ...further });
  }

  function close(): void {
    closeFind();
    void tellBrowser({ action: 'focus', id });
  }

  function onKeyDown(event: KeyboardEvent): void {
    if (event.key !== 'Enter' && event.key !== 'Escape') return;
    event.preventDefault();
    if (event.key === 'Escape') close();
    else if (text) find(text, { next: true, forward: !event.shiftKey });
  }

  return (
    <search class="find-bar">
      <TextInput
        ref={input}
        aria-label="Find in page"
        placeholder="Find in page"
        spellcheck={false}
        value={text}
        onChange={(typed) => find(typed)}
        onKeyDown={onKeyDown}
      />
      {text && found && (
        <small role="status">
          {found.active}/{found.matches}
        </small>
      )}
      <IconButton icon="x" size="small" label="Close find" onClick={close} />
    </search>
  );
}
