import { answerAsk, confirmDialog } from '../../controls/layers/ask.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { errorDetails, type RpcError } from '../../foundation/link/rpc-error.ts';

let asking: Promise<boolean> | undefined;

/** What lasts waits until the person has opened the address of this start, and then goes on by itself. */
export function watchRefusedSteps(): () => void {
  rpc.mendRefusal = async (error) => {
    if (!errorDetails(error).needsAddress) return false;
    asking ??= askForAddress((error as RpcError).message).finally(() => (asking = undefined));
    return asking;
  };
  return () => (rpc.mendRefusal = undefined);
}

async function askForAddress(body: string): Promise<boolean> {
  // Once the address is open, every tab's link opens anew.
  const stop = rpc.onOpen(() => answerAsk({ text: '', checked: [], isRead: false }));
  try {
    return await confirmDialog({ title: 'Is it you?', body, confirmLabel: 'I have opened it' });
  } finally {
    stop();
  }
}
