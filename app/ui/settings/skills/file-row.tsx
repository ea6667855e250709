import type { ComponentChildren } from 'preact';
import { Button } from '../../controls/button.tsx';
import { ListRow } from '../../controls/layout/list-row.tsx';
import type { MenuSection } from '../../controls/menus/menu-sections.ts';
import { useContextMenu } from '../../controls/menus/use-context-menu.ts';
import { openDataEntry } from '../open-data-entry.ts';

interface FileRowProps {
  label: ComponentChildren;
  hint: ComponentChildren;
  path?: string;
  /** Without it the row is plain. */
  onOpen?: false | (() => void);
  menu?: false | (() => MenuSection[]);
  children?: ComponentChildren;
}

/** Stands for a file, and opens it. */
export function FileRow({ label, hint, path, onOpen, menu, children }: FileRowProps) {
  const handlers = useContextMenu(() => (menu ? menu() : []));
  return (
    <ListRow
      class="file-row"
      label={label}
      hint={hint}
      title={path}
      disabled={!onOpen}
      onClick={onOpen || undefined}
      {...(menu && handlers)}
    >
      {children}
    </ListRow>
  );
}

export function OpenFolderButton({ entry, base }: { entry: string; base?: 'workspace' }) {
  return (
    <Button variant="ghost" onClick={() => openDataEntry(entry, base)}>
      Open folder
    </Button>
  );
}
