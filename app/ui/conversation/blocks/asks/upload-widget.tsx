import { useRef, useState } from 'preact/hooks';
import { objectList } from '../../../../../common/blocks/values/loose-values.ts';
import { maxAnswerFiles } from '../../../../../common/chats/line-limits.ts';
import { isFileId } from '../../../../../common/ids.ts';
import { asText } from '../../../../../common/json.ts';
import { byteSizeText } from '../../../../../common/sizes.ts';
import { tooManyFiles } from '../../../../../common/text/too-long.ts';
import { Button, IconButton } from '../../../controls/button.tsx';
import { classes } from '../../../controls/classes.ts';
import { Surplus } from '../../../controls/fields/text-field.tsx';
import { useDraftState } from '../../../controls/hooks/use-draft.ts';
import { Icon } from '../../../controls/icon.tsx';
import { staysInside } from '../../../controls/listen.ts';
import { MarkdownView } from '../../../controls/markdown/markdown-view.tsx';
import { runOrNotify, showToast } from '../../../controls/notices/toasts.ts';
import { Spinner } from '../../../controls/spinner.tsx';
import { uploadInPieces } from '../../../data/files/upload-file.ts';
import { ControlLabel } from '../control-label.tsx';
import type { WidgetProps } from './widget.ts';

type Uploaded = { id: string; name: string; size: number };

export function UploadWidget({
  block: { label, accept, multiple, instructions },
  submit,
  ...props
}: WidgetProps<'upload'>) {
  const send = (files: Uploaded[]) =>
    submit({ files: files.map(({ id }) => id), names: files.map(({ name }) => name) });
  return (
    <>
      {instructions && <MarkdownView text={instructions} />}
      <FileHandover label={label} accept={accept} multiple={multiple} send={send} {...props} />
    </>
  );
}

interface FileHandoverProps {
  label: string;
  accept?: string[];
  multiple?: boolean;
  draftKey: string;
  busy: boolean;
  send(files: (Uploaded & { mime?: string })[]): unknown;
}

let uploadItemKey = 0;

/** Takes files by choice or by drop, stores them one after another, and sends their list. */
export function FileHandover({ label, accept = [], multiple = true, draftKey, busy, send }: FileHandoverProps) {
  const [files, changeFiles] = useDraftState(`${draftKey}.files`, readUploaded);
  const [running, setRunning] = useState<{ key: number; name: string; share: number }[]>([]);
  const [over, setOver] = useState(false);
  const queue = useRef(Promise.resolve());
  const chooser = useRef<HTMLInputElement>(null);
  const surplus = tooManyFiles('An answer', files.length, maxAnswerFiles);

  function take(given: File[]): void {
    const passing = given.filter((file) => acceptsFile(file, accept));
    if (passing.length < given.length)
      showToast({ title: 'Some files were skipped', body: `Only ${accept.join(', ')}`, tone: 'error' });
    if (!multiple && passing.length > 1)
      showToast({ title: 'One file is asked for', body: `Taken: ${passing[0]?.name}`, tone: 'error' });
    for (const file of multiple ? passing : passing.slice(0, 1)) {
      const key = ++uploadItemKey;
      setRunning((rows) => [...rows, { key, name: file.name, share: 0 }]);
      queue.current = queue.current.then(() => store(file, key));
    }
  }

  async function store(file: File, key: number): Promise<void> {
    const onProgress = (share: number) =>
      setRunning((rows) => rows.map((row) => (row.key === key ? { ...row, share } : row)));
    const stored = await runOrNotify(
      () => uploadInPieces(file, file.name, { onProgress }),
      `Upload of ${file.name} failed`,
    );
    if (stored) {
      const entry = { id: stored.id, name: stored.name || file.name, size: stored.size, mime: stored.mime };
      const isOther = ({ id, name }: Uploaded) => id !== entry.id || name !== entry.name;
      changeFiles((before) => [...before.filter((other) => multiple && isOther(other)), entry]);
    }
    setRunning((rows) => rows.filter((row) => row.key !== key));
  }

  /** The chat around would take a dropped file for the next message. */
  function drag(event: DragEvent): void {
    event.preventDefault();
    event.stopPropagation();
    setOver(event.type === 'dragover' || staysInside(event));
    if (event.type === 'drop' && !busy) take([...(event.dataTransfer?.files ?? [])]);
  }

  return (
    <>
      <input
        ref={chooser}
        hidden
        type="file"
        multiple={multiple}
        accept={accept.map((entry) => (/[./]/.test(entry) ? entry : `.${entry}`)).join(',')}
        onChange={({ currentTarget }) => {
          take([...(currentTarget.files ?? [])]);
          currentTarget.value = '';
        }}
      />
      <button
        type="button"
        class={classes('drop-zone', over && 'over')}
        disabled={busy}
        onClick={() => chooser.current?.click()}
        onDragOver={drag}
        onDragLeave={drag}
        onDrop={drag}
      >
        <Icon name="paperclip" />
        <ControlLabel text={label} />
        {accept.length > 0 && <small>{accept.join(', ')}</small>}
      </button>
      {files.map(({ id, name, size }, index) => (
        <div key={id + name} class="line">
          <span class="grow ellipsis">{name}</span>
          <small>{byteSizeText(size)}</small>
          <IconButton
            icon="x"
            size="small"
            label={`Remove ${name}`}
            disabled={busy}
            onClick={() => changeFiles((before) => before.toSpliced(index, 1))}
          />
        </div>
      ))}
      {running.map(({ key, name, share }) => (
        <div key={key} class="line">
          <span class="grow ellipsis">{name}</span>
          <small>{Math.round(share * 100)} %</small>
          <Spinner size={14} />
        </div>
      ))}
      <Surplus problem={surplus} />
      <div>
        <Button
          large
          variant="primary"
          busy={busy}
          disabled={running.length > 0 || files.length === 0 || surplus !== ''}
          onClick={() => send(files)}
        >
          Send
        </Button>
      </div>
    </>
  );
}

function readUploaded(draft: unknown): (Uploaded & { mime?: string })[] {
  return objectList(draft, 'id').flatMap(({ id, name, size, mime }) =>
    isFileId(id) ? { id, name: asText(name), size: Number(size) || 0, mime: asText(mime) } : [],
  );
}

function acceptsFile(file: { name: string; type: string }, accept: string[]): boolean {
  const [name, type] = [file.name.toLowerCase(), file.type.toLowerCase()];
  const fits = (entry: string) => {
    if (entry.endsWith('/*')) return entry === '*/*' || type.startsWith(entry.slice(0, -1));
    return entry.includes('/') ? type === entry : name.endsWith(entry.startsWith('.') ? entry : `.${entry}`);
  };
  return accept.length === 0 || accept.some((entry) => entry.trim() && fits(entry.trim().toLowerCase()));
}
