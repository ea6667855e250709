import { useLayoutEffect, useRef, useState } from 'preact/hooks';
import { TextInput } from '../../../controls/fields/text-field.tsx';
import { useContextMenu } from '../../../controls/menus/use-context-menu.ts';
import { runOrNotify } from '../../../controls/notices/toasts.ts';
import { useOtherPlace } from '../../../data/company-pcs.ts';
import { openPathTab } from '../../contents/open-tabs.ts';
import { pathMenu } from '../../contents/path-menu.ts';
import { usePaneSpace } from '../../pane-space.ts';
import type { PanelTab } from '../../tabs/workspace-tab.ts';
import { useAddressAsk } from './use-address-ask.ts';

export function PathAddress({ tab: { id, path, device } }: { tab: PanelTab<'file' | 'folder'> }) {
  const space = usePaneSpace();
  const form = useRef<HTMLFormElement>(null);
  /** Nothing unless it is being edited. */
  const [text, setText] = useState<string>();
  const editing = text !== undefined;
  const endedByKey = useRef(false);
  const menu = useContextMenu(() => pathMenu({ path, device }));
  const pc = useOtherPlace({ deviceId: device })?.name;
  const place = pc ? `${path} on ${pc}` : path;
  useAddressAsk(() => setText(path));

  useLayoutEffect(() => {
    if (editing || endedByKey.current) form.current?.querySelector<HTMLElement>('input, button')?.focus();
    form.current?.querySelector('input')?.select();
    endedByKey.current = false;
  }, [editing]);

  function end(event: Event): void {
    event.preventDefault();
    endedByKey.current = true;
    setText(undefined);
  }

  function onSubmit(event: Event): void {
    const typed = text?.trim();
    end(event);
    if (typed && typed !== path)
      void runOrNotify(() => openPathTab({ path: typed, device }, { replace: id, space }), 'Could not open this path');
  }

  return (
    <form ref={form} onSubmit={onSubmit}>
      {editing ? (
        <TextInput
          aria-label="Path"
          spellcheck={false}
          autocapitalize="off"
          value={text}
          onChange={setText}
          onBlur={() => setText(undefined)}
          onKeyDown={(event) => event.key === 'Escape' && end(event)}
        />
      ) : (
        <button
          type="button"
          class="pane-address"
          aria-label={`Path ${place}`}
          title={place}
          onClick={() => setText(path)}
          {...menu}
        >
          {pc && <span class="pc">{pc} ·</span>}
          <span class="ellipsis path">
            <bdi dir="ltr">{path}</bdi>
          </span>
        </button>
      )}
    </form>
  );
}
