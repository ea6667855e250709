import { useLayoutEffect, useRef, useState } from 'preact/hooks';
import { errorText } from '../../../../../common/errors.ts';
import { parsePath } from '../../../../../common/paths/pc-path.ts';
import { GLOBAL_SPACE } from '../../../../../common/records/side-tabs.ts';
import { addressToUrl, displayUrl } from '../../../../../common/web-address.ts';
import { canCall } from '../../../foundation/link/session.ts';
import { openOutside } from '../../../foundation/platform.ts';
import { openPathTab } from '../../contents/open-tabs.ts';
import { usePaneSpace } from '../../pane-space.ts';
import { goToWebsite, loadInTab } from '../../tabs/open-website.ts';
import { keepNewTab } from '../../tabs/tab-actions.ts';
import { spaceOfTab, tabsOf } from '../../tabs/tab-store.ts';
import { tabAddress, tabTitle } from '../../tabs/tab-titles.ts';
import type { WorkspaceTab } from '../../tabs/workspace-tab.ts';
import { isHere, websitePc } from '../../websites/websites-here.ts';
import { goToTab } from '../../websites/where-hands-are.ts';
import { Omnibox } from './omnibox.tsx';
import type { OpenWebsite, Suggestion } from './suggestions.ts';
import { useAddressAsk } from './use-address-ask.ts';

/** Of a website in this window, or of a new tab. */
export function AddressField({ tab }: { tab: WorkspaceTab }) {
  const space = usePaneSpace();
  const form = useRef<HTMLFormElement>(null);
  const url = tabAddress(tab);
  const isNew = tab.kind === 'new';
  /** Nothing unless it is being edited. */
  const [typed, setTyped] = useState<string>();
  const [problem, setProblem] = useState('');
  const editing = typed !== undefined || isNew;
  const focus = () => form.current?.querySelector('input')?.focus();
  const edit = () => setTyped((text) => text ?? url);
  useAddressAsk(() => {
    edit();
    focus();
  });
  useLayoutEffect(() => {
    if (typed !== undefined && !isNew) focus();
  }, [editing]);

  function change(text: string | undefined): void {
    if (isNew && text) keepNewTab(tab.id, space);
    setTyped(text);
    setProblem('');
  }

  function go(address: string): void {
    if (isHere(tab)) loadInTab(tab.tab, address);
    // Without a PC that shows websites, it opens outside the app.
    else if (websitePc.peek()) goToWebsite(address, { replace: tab.id, space });
    else openOutside(address);
    change(undefined);
  }

  async function submit(): Promise<void> {
    const path = canCall('files.readPath') && parsePath(typed ?? '', true);
    try {
      if (!path) return go(addressToUrl(typed ?? ''));
      await openPathTab({ path }, { replace: isNew ? tab.id : undefined, space });
      change(undefined);
    } catch (error) {
      setProblem(errorText(error));
    }
  }

  function choose({ url: address, tabId }: Suggestion): void {
    if (tabId === undefined) go(address);
    else switchTo(tabId);
  }

  function switchTo(tabId: string): void {
    change(undefined);
    goToTab(tabId, tabsOf(space).some(({ id }) => id === tabId) ? space : spaceOfTab(tabId));
  }

  if (!editing)
    return (
      <button
        type="button"
        class="pane-address"
        aria-label={`Website address ${displayUrl(url)}`}
        title={url}
        onClick={edit}
      >
        <span class="ellipsis">{displayUrl(url)}</span>
      </button>
    );
  return (
    <Omnibox
      form={form}
      value={typed ?? ''}
      problem={problem}
      onChange={change}
      openWebsites={() => openWebsites(space, tab.id)}
      onSubmit={submit}
      onChoose={choose}
      onEscape={() => change(undefined)}
      onLeave={() => isNew || change(undefined)}
    />
  );
}

/** Those of the pane, less the one that the field belongs to. */
function openWebsites(space: string, current: string): OpenWebsite[] {
  const tabs = [...new Set([space, GLOBAL_SPACE])].flatMap((key) => tabsOf(key));
  return tabs
    .filter((tab) => isHere(tab) && tab.id !== current)
    .map((tab) => ({ tabId: tab.id, url: tabAddress(tab), title: tabTitle(tab) }));
}
