import { useEffect, useLayoutEffect, useMemo, useRef, useState } from 'preact/hooks';
import { byteSizeText } from '../../../../../common/sizes.ts';
import { Button } from '../../../controls/button.tsx';
import { listen, together } from '../../../controls/listen.ts';
import { usePaneSpace } from '../../pane-space.ts';
import { closeTab } from '../../tabs/tab-actions.ts';
import type { PanelTab } from '../../tabs/workspace-tab.ts';
import { isMediaPath, openFolderTab, openMediaPathTab } from '../open-tabs.ts';
import { PaneNote, PaneScroller, PaneWaiting } from '../pane-content.tsx';
import { onSaveKey, PaneEditor } from '../pane-editor.tsx';
import { systemOpener } from '../path-menu.ts';
import { PathNotFound } from '../path-not-found.tsx';
import { pathPlaceOf } from '../path-place.ts';
import { pollWithBackoff } from '../poll-with-backoff.ts';
import { useScrollPosition } from '../positions/use-scroll-position.ts';
import { PlainText } from '../reading/plain-text.tsx';
import { layoutLimits, textExtent } from '../reading/text-extent.ts';
import { FileFooter } from './file-footer.tsx';
import { holdTextFileModel } from './file-models.ts';
import { FileReading, readingOf } from './file-reading.tsx';
import { ForgetNoteButton } from './forget-note-button.tsx';
import { SaveCopyButton } from './save-copy-button.tsx';

/** The tabs that the person has switched to Edit. */
const editedTabs = new Set<string>();

export function FilePane({ tab }: { tab: PanelTab<'file'> }) {
  const space = usePaneSpace();
  const [{ model, release }] = useState(() => holdTextFileModel(tab));
  const { phase, size, near, error } = model.state.value;
  const readAs = readingOf(tab.path);
  const [editing, setEditing] = useState(editedTabs.has(tab.id));
  const reading = editing ? undefined : readAs;
  // What the person has typed or pasted always stays in the editor.
  const excess = useMemo(() => !model.unsaved && excessOf(model.text.peek()), [model.state.value]);
  const root = useRef<HTMLDivElement>(null);
  const wantsCaret = useRef(false);
  useScrollPosition(tab.id, root);

  useLayoutEffect(() => {
    void model.open();
    return together(
      pollWithBackoff(() => model.poll()),
      root.current !== null &&
        listen(
          root.current,
          'keydown',
          onSaveKey(() => model.save()),
        ),
      release,
    );
  }, []);
  useEffect(() => {
    if (phase === 'folder') openFolderTab(tab, { space, replace: tab.id });
  }, [phase]);
  useLayoutEffect(() => {
    if (wantsCaret.current) root.current?.querySelector('textarea')?.focus();
    wantsCaret.current = false;
  });

  function edit(on: boolean): void {
    if (on) editedTabs.add(tab.id);
    else editedTabs.delete(tab.id);
    wantsCaret.current = on;
    setEditing(on);
  }

  function create(): void {
    edit(true);
    model.create();
  }

  /** What was typed over the note would outlast it in the browser's storage. */
  async function leaveForgotten(): Promise<void> {
    await model.load();
    closeTab(tab.id, space);
  }

  function body() {
    if (phase === 'missing') return <PathNotFound tab={tab} near={near} onCreate={create} />;
    if (phase === 'binary') return <NotTextView tab={tab} text={`This file is not text (${byteSizeText(size)}).`} />;
    if (phase === 'large')
      return <NotTextView tab={tab} text={`This file is too large to edit here (${byteSizeText(size)}).`} />;
    if (phase !== 'text') return <PaneWaiting label="Loading file" error={error} />;
    if (reading) return <FileReading kind={reading} place={pathPlaceOf(tab)} text={model.text} />;
    if (excess)
      return (
        <PaneScroller label="File text">
          <small>{`This file is too large to edit here (${excess}).`}</small>
          <PlainText text={model.text.value} />
        </PaneScroller>
      );
    return (
      <PaneEditor
        class="source"
        aria-label="File text"
        spellcheck={false}
        autocomplete="off"
        autocapitalize="off"
        text={model.text}
        onEdit={(text) => model.edit(text)}
      />
    );
  }

  return (
    <div class="pane-content" ref={root} tabIndex={-1}>
      {body()}
      <FileFooter place={tab} model={model}>
        <ForgetNoteButton place={tab} disabled={phase !== 'text'} onForgotten={leaveForgotten} />
        {readAs && (
          <Button disabled={phase !== 'text'} onClick={() => edit(!editing)}>
            {editing ? 'Read' : 'Edit'}
          </Button>
        )}
      </FileFooter>
    </div>
  );
}

function excessOf(text: string): string | false {
  const { lines, longestLine } = textExtent(text);
  if (lines > layoutLimits.lines) return `${lines.toLocaleString()} lines`;
  return longestLine > layoutLimits.longestLine && `a line of ${longestLine.toLocaleString()} characters`;
}

function NotTextView({ tab, text }: { tab: PanelTab<'file'>; text: string }) {
  const space = usePaneSpace();
  const open = tab.device ? undefined : systemOpener();
  return (
    <PaneNote icon="file" text={text}>
      {isMediaPath(tab.path) && (
        <Button variant="primary" onClick={() => openMediaPathTab(tab, { space, replace: tab.id })}>
          Show
        </Button>
      )}
      {open && <Button onClick={() => open(tab.path)}>Open with system</Button>}
      <SaveCopyButton place={tab} />
    </PaneNote>
  );
}
