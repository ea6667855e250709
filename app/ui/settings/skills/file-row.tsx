import type { ComponentChildren } from 'preact';
import { Button } from '../../controls/button.tsx';
import type { MenuSection } from '../../controls/menus/menu-sections.ts';
import { useContextMenu } from '../../controls/menus/use-context-menu.ts';
import { openDataEntry } from '../open-data-entry.ts';

interface FileRowProps {
  label: ComponentChildren;
  hint: string;
  path?: string;
  /** Without it the row is plain. */
  onOpen?: false | (() => void);
  menu?: false | (() => MenuSection[]);
  children?: ComponentChildren;
}

/** A row of the settings that stands for a file, and opens as a whole. */
export function FileRow({ label, hint, path, onOpen, menu, children }: FileRowProps) {
  const handlers = useContextMenu(() => (menu ? menu() : []));
  const text = (
    <span class="text">
      <b>{label}</b> {hint && <small>{hint}</small>}
    </span>
  );
  if (!onOpen) return <div class="setting file-row">{text}</div>;
  return (
    <button type="button" class="setting file-row" title={path} onClick={onOpen} {...(menu && handlers)}>
      {text}
      {children}
    </button>
  );
}

export function OpenFolderButton({ entry, base }: { entry: string; base?: 'workspace' }) {
  return (
    <Button variant="ghost" onClick={() => openDataEntry(entry, base)}>
      Open folder
    </Button>
  );
}
