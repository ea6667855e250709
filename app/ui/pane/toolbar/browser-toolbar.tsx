import './browser-toolbar.css';
import { useLayoutEffect, useRef, useState } from 'preact/hooks';
import { displayUrl } from '../../../../common/web-address.ts';
import { IconButton } from '../../controls/button.tsx';
import { TextInput } from '../../controls/fields/text-field.tsx';
import { showsLiveBrowser } from '../browsers/may-watch.ts';
import { SteerButtons } from '../browsers/steer-buttons.tsx';
import { closeFind, findRequest } from '../tabs/tab-asks.ts';
import { tabAddress, tabKindTitle } from '../tabs/tab-titles.ts';
import type { WorkspaceTab } from '../tabs/workspace-tab.ts';
import { isHere, tellBrowser, type WebsiteHere, websiteOf } from '../websites/websites-here.ts';
import { AddressField } from './address/address-field.tsx';
import { PathAddress } from './address/path-address.tsx';
import { BrowserMenu } from './browser-menu.tsx';

/** A browser that runs elsewhere brings its own. */
export function BrowserToolbar({ tab }: { tab: WorkspaceTab }) {
  if (showsLiveBrowser(tab)) return null;
  return (
    <div class="pane-toolbar">
      {isHere(tab) && <WebsiteButtons tab={tab} />}
      <AddressArea key={tab.id} tab={tab} />
      <BrowserMenu />
      {websiteOf(tab)?.loading && <div class="loading" role="progressbar" aria-label="The page loads" />}
    </div>
  );
}

function WebsiteButtons({ tab }: { tab: WebsiteHere }) {
  const page = websiteOf(tab);
  const id = tab.tab;
  const picking = page?.picking === true;
  return (
    <>
      <SteerButtons
        can={{ back: page?.back === true, forward: page?.forward === true, reload: page !== undefined }}
        onStep={(action) => tellBrowser({ action, id })}
      />
      <IconButton
        icon="cursor-click"
        size="small"
        label="Pin an element (Esc ends)"
        pressed={picking}
        disabled={!page}
        onClick={() => tellBrowser({ action: 'pick', id, on: !picking })}
      />
    </>
  );
}

function AddressArea({ tab }: { tab: WorkspaceTab }) {
  if (isHere(tab) && findRequest.value?.tab === tab.id) return <FindBar tab={tab} />;
  if (tab.kind === 'new' || isHere(tab)) return <AddressField tab={tab} />;
  if (tab.kind === 'file' || tab.kind === 'folder') return <PathAddress tab={tab} />;
  return (
    <div class="pane-address">
      <span class="ellipsis">{displayUrl(tabAddress(tab)) || tabKindTitle(tab)}</span>
    </div>
  );
}

/** The next search begins with it, whichever the tab. */
let lastFindText = '';

/** Stands in the address's place. */
function FindBar({ tab }: { tab: WebsiteHere }) {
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
