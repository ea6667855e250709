import { useLayoutEffect, useRef, useState } from 'preact/hooks';
import { TextInput } from '../../controls/fields/text-field.tsx';
import { runOrNotify } from '../../controls/notices/toasts.ts';
import { readPathWithConsent } from '../../conversation/attachments/open-path-link.ts';
import { usePaneSpace } from '../pane-space.ts';
import { openPane } from '../tabs/open-pane.ts';
import type { PanelTab } from '../tabs/workspace-tab.ts';
import { useAddressAsk } from './use-address-ask.ts';

export function PathAddress({ tab: { id, path, device } }: { tab: PanelTab<'file' | 'folder'> }) {
  const space = usePaneSpace();
  const form = useRef<HTMLFormElement>(null);
  /** Nothing unless it is being edited. */
  const [text, setText] = useState<string>();
  const editing = text !== undefined;
  const endedByKey = useRef(false);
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

  async function open(typed: string): Promise<void> {
    const place = device ? { device } : {};
    const read = await readPathWithConsent({ path: typed, ...place });
    if (read)
      openPane(
        { kind: read.state === 'folder' ? 'folder' : 'file', path: read.path, ...place },
        { replace: id, space },
      );
  }

  function onSubmit(event: Event): void {
    const typed = text?.trim();
    end(event);
    if (typed && typed !== path) void runOrNotify(() => open(typed), 'Could not open this path');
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
          aria-label={`Path ${path}`}
          title={path}
          onClick={() => setText(path)}
        >
          <span class="ellipsis path">
            <bdi dir="ltr">{path}</bdi>
          </span>
        </button>
      )}
    </form>
  );
}
