import type { ReadonlySignal } from '@preact/signals';
import type { ComponentChildren } from 'preact';
import { useEffect, useLayoutEffect, useMemo, useRef, useState } from 'preact/hooks';
import { textKind } from '../../../../../common/paths/file-kind.ts';
import { pathBaseName } from '../../../../../common/paths/pc-path.ts';
import { byteSizeText } from '../../../../../common/sizes.ts';
import { Button } from '../../../controls/button.tsx';
import { classes } from '../../../controls/classes.ts';
import { useBusyAction } from '../../../controls/hooks/use-busy-action.ts';
import { useLoad } from '../../../controls/hooks/use-load.ts';
import { confirmDialog } from '../../../controls/layers/ask.ts';
import { discardQuestion } from '../../../controls/layers/dialog.tsx';
import { listen, together } from '../../../controls/listen.ts';
import { useContextMenu } from '../../../controls/menus/use-context-menu.ts';
import { forgetNote } from '../../../data/memory/forget-note.ts';
import { noteIdOf } from '../../../data/memory/note-files.ts';
import { rpc } from '../../../foundation/link/rpc.ts';
import { canCall } from '../../../foundation/link/session.ts';
import { modKeyPrefix } from '../../../foundation/platform.ts';
import { usePaneSpace } from '../../pane-space.ts';
import { closeTab } from '../../tabs/tab-actions.ts';
import type { PanelTab } from '../../tabs/workspace-tab.ts';
import { isMediaPath, openFolderTab, openMediaPathTab } from '../open-tabs.ts';
import { PaneNote, PaneScroller, PaneWaiting } from '../pane-content.tsx';
import { onSaveKey, PaneEditor } from '../pane-editor.tsx';
import { pathMenu, systemOpener } from '../path-menu.ts';
import { PathNotFound } from '../path-not-found.tsx';
import { type PathPlace, pathPlaceOf } from '../path-place.ts';
import { pollWithBackoff } from '../poll-with-backoff.ts';
import { useScrollPosition } from '../positions/use-scroll-position.ts';
import { CsvTable } from '../reading/csv-table.tsx';
import { frontMatterAsFence } from '../reading/front-matter.ts';
import { HtmlFrame } from '../reading/html-frame.tsx';
import { MarkdownFile } from '../reading/markdown-file.tsx';
import { PlainText } from '../reading/plain-text.tsx';
import { isTableName } from '../reading/read-table.ts';
import { layoutLimits, textExtent } from '../reading/text-extent.ts';
import { holdTextFileModel } from './file-models.ts';
import { canSaveCopy, saveCopyOfPath, saveCopyTexts } from './save-copy.ts';
import { fileStatusText, type TextFileModel } from './text-file-model.ts';

/** The tabs that the person has switched to Edit. */
const editedTabs = new Set<string>();

const labels = { table: 'Table', html: 'Page', markdown: 'File text' };

const restMs = 300;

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

interface FileFooterProps {
  place: PathPlace;
  model: TextFileModel;
  children: ComponentChildren;
}

function FileFooter({ place, model, children }: FileFooterProps) {
  const state = model.state.value;
  const { phase, size, dirty, fresh, changed, saving, error } = state;
  const menu = useContextMenu(() => pathMenu(place));
  const isText = phase === 'text';
  async function reload(): Promise<void> {
    if (!dirty || (await confirmDialog(discardQuestion))) await model.load();
  }
  return (
    <footer class={classes(error && 'failed')} {...menu}>
      <span class={classes('save-dot', dirty && 'dirty')} role="img" aria-label={dirty ? 'Not saved' : 'Saved'} />
      <small role="status">{isText && fileStatusText(state, byteSizeText(size), modKeyPrefix)}</small>
      <div class="line">
        {changed && (
          <Button disabled={saving} onClick={reload}>
            Reload
          </Button>
        )}
        {isText && (dirty || fresh) && (
          <Button variant="primary" disabled={saving} onClick={() => model.save()}>
            Save
          </Button>
        )}
        {children}
        {/* The copy is made of the file, without what is only typed. */}
        <SaveCopyButton place={place} disabled={!isText || fresh || dirty} />
      </div>
    </footer>
  );
}

type Reading = keyof typeof labels;

function readingOf(path: string): Reading | undefined {
  if (isTableName(path)) return 'table';
  const kind = textKind('', path);
  return kind === 'plain' ? undefined : kind;
}

interface FileReadingProps {
  kind: Reading;
  place: PathPlace;
  text: ReadonlySignal<string>;
}

function FileReading({ kind, place, text: live }: FileReadingProps) {
  const { path } = place;
  // The person may be typing into the same file in another pane.
  const [text, setText] = useState(live.peek());
  useEffect(() => {
    const timer = setTimeout(() => setText(live.peek()), restMs);
    return () => clearTimeout(timer);
  }, [live.value]);
  const view = useMemo(() => {
    if (kind === 'table') return <CsvTable text={text} path={path} rest="Edit shows the whole file" />;
    return kind === 'html' ? (
      <HtmlFrame html={text} title={path} place={place} />
    ) : (
      <MarkdownFile text={frontMatterAsFence(text)} />
    );
  }, [text]);
  return <PaneScroller label={labels[kind]}>{view}</PaneScroller>;
}

interface ForgetNoteButtonProps {
  place: PathPlace;
  disabled: boolean;
  onForgotten(): unknown;
}

/** Only for a file that is a note of the memory. */
function ForgetNoteButton({ place: { path, device }, disabled, onForgotten }: ForgetNoteButtonProps) {
  const mayBeNote = !device && /[\\/]memory[\\/].+\.md$/i.test(path) && canCall('knowledge.forget');
  const { data: root } = useLoad(async () => (mayBeNote ? rpc.call('system.root') : undefined), [mayBeNote]);
  const id = root && noteIdOf(root.path, path);
  if (!id) return null;
  return (
    <Button disabled={disabled} onClick={() => forgetNote({ id, title: pathBaseName(path) }, onForgotten)}>
      Forget
    </Button>
  );
}

function SaveCopyButton({ place, disabled }: { place: PathPlace; disabled?: boolean }) {
  const [busy, run] = useBusyAction();
  if (!canSaveCopy(place.device)) return null;
  const { label, hint, failure } = saveCopyTexts();
  return (
    <Button title={hint} disabled={busy || disabled} onClick={() => run(() => saveCopyOfPath(place), failure)}>
      {label}
    </Button>
  );
}
