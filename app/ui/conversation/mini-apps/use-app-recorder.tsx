import type { ComponentChildren } from 'preact';
import { useEffect, useRef, useState } from 'preact/hooks';
import type { BlockOf } from '../../../../common/blocks/block.ts';
import { blockId } from '../../../../common/blocks/block.ts';
import { clamp } from '../../../../common/clamp.ts';
import type { JsonObject } from '../../../../common/json.ts';
import { asText } from '../../../../common/json.ts';
import { mebibyte } from '../../../../common/sizes.ts';
import { useBusyAction } from '../../controls/hooks/use-busy-action.ts';
import { Dialog } from '../../controls/layers/dialog.tsx';
import { rpc } from '../../foundation/link/rpc.ts';
import { RecordChooser } from '../blocks/asks/record-chooser.tsx';
import type { AppBlock } from './protocol.ts';
import { toolError, toolResult } from './protocol.ts';

const usualSeconds = 120;
const mostSeconds = 600;
const mostScriptChars = 12_000;
const mostBytes = 100 * mebibyte;

interface AskedRecording {
  block: BlockOf<'record'>;
  answer(result: JsonObject): void;
}

/** Lets a mini-app ask for a recording: the person makes it in a dialog of the page, and the app gets the stored file. */
export function useAppRecorder(
  { messageId, index }: AppBlock,
  allow: string,
): { record(args: JsonObject): Promise<JsonObject>; view: ComponentChildren } {
  const asked = useRef<AskedRecording>(undefined);
  const [shown, setShown] = useState<AskedRecording>();
  const [busy, run] = useBusyAction();
  useEffect(() => () => asked.current?.answer(toolError('Recording closed.')), []);

  async function record(args: JsonObject): Promise<JsonObject> {
    const block = wantedRecording(args, allow);
    if (typeof block === 'string') return toolError(block);
    if (asked.current) return toolError('A recording is already open.');
    return new Promise((resolve) => {
      const answer = (result: JsonObject) => {
        asked.current = undefined;
        setShown(undefined);
        resolve(result);
      };
      asked.current = { block, answer };
      setShown(asked.current);
    });
  }

  async function submit({ file }: JsonObject): Promise<boolean> {
    // The dialog was closed during the upload: the recording stays, for the next time that the app asks.
    if (asked.current !== shown) return false;
    const stored = await run(
      () => rpc.call('blocks.file', { messageId, blockIndex: index, fileId: asText(file) }),
      'The recording could not be handed over',
    );
    if (!stored) return false;
    const { id, name, mime, size } = stored.file;
    shown?.answer(toolResult({ fileId: id, name, mime, size }));
    return true;
  }

  const view = shown && (
    <Dialog
      open
      title="Record for mini-app"
      width={600}
      onClose={() => busy || shown.answer(toolError('Recording cancelled.'))}
    >
      <RecordChooser
        block={shown.block}
        draftKey={`app-record:${blockId(messageId, index)}`}
        maxBytes={mostBytes}
        busy={busy}
        submit={submit}
      />
    </Dialog>
  );
  return { record, view };
}

/** What the app asks for, or why it does not get it. */
function wantedRecording(args: JsonObject, allow: string): BlockOf<'record'> | string {
  const { mode = 'audio', maxSeconds = usualSeconds, script } = args;
  if (mode !== 'audio' && mode !== 'video') return 'Choose audio or video.';
  const allowed = allow.split(';').map((name) => name.trim());
  const needed = mode === 'video' ? ['microphone', 'camera'] : ['microphone'];
  if (!needed.every((name) => allowed.includes(name))) {
    return 'Allow this mini-app to use the microphone or camera first.';
  }
  if (typeof maxSeconds !== 'number' || !Number.isFinite(maxSeconds) || maxSeconds <= 0) {
    return 'Choose a positive recording duration.';
  }
  return {
    type: 'record',
    mode,
    maxSeconds: clamp(maxSeconds, 0, mostSeconds),
    script: asText(script).slice(0, mostScriptChars),
  };
}
