import { useLayoutEffect, useRef, useState } from 'preact/hooks';
import { errorText } from '../../../../common/errors.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { isPassingFailure } from '../../foundation/link/rpc-error.ts';
import { useLatest } from './use-latest.ts';

interface Loaded<Data> {
  data?: Data;
  error?: string;
  loading: boolean;
}

interface Load<Data> extends Loaded<Data> {
  setData(data: Data): void;
  /** Keeps the data on screen until the new answer is there. */
  reload(): Promise<void>;
}

/**
 * Runs the loader when the view is shown, afresh when an input changes, and again when the link is back that failed it.
 * Only the latest answer counts.
 */
export function useLoad<Data>(loader: () => Promise<Data>, inputs: readonly unknown[]): Load<Data> {
  const [state, setState] = useState<Loaded<Data>>({ loading: true });
  const latestLoader = useLatest(loader);
  const turn = useRef(0);
  const mayComeLater = useRef(false);

  async function reload(): Promise<void> {
    const mine = ++turn.current;
    mayComeLater.current = false;
    try {
      const data = await latestLoader.current();
      if (mine === turn.current) setState({ data, loading: false });
    } catch (error) {
      if (mine !== turn.current) return;
      mayComeLater.current = isPassingFailure(error);
      setState(({ data }) => ({ data, error: errorText(error), loading: false }));
    }
  }

  function setData(data: Data): void {
    turn.current++;
    setState({ data, loading: false });
  }

  useLayoutEffect(() => {
    setState({ loading: true });
    void reload();
    const stop = rpc.onOpen(() => void (mayComeLater.current && reload()));
    return () => {
      turn.current++;
      stop();
    };
  }, inputs);

  return { ...state, setData, reload };
}
