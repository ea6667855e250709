import { useEffect, useState } from 'preact/hooks';
import { errorText } from '../../../../common/errors.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { isPassingFailure } from '../../foundation/link/rpc-error.ts';

const restMs = 250;

/**
 * Asks once the question has stopped changing, and again when the link is back that failed it. An answer counts only
 * for the question that it was given to.
 */
export function useAnswerAtRest<Question, Data>(
  question: Question | undefined,
  ask: (question: Question) => Promise<Data>,
): { data?: Data; error?: string } {
  const key = JSON.stringify(question);
  const [answer, setAnswer] = useState<{ key: string; data?: Data; error?: string }>();
  useEffect(() => {
    if (question === undefined) return undefined;
    let current = true;
    let hasFailed = false;
    async function answerNow(question: Question): Promise<void> {
      hasFailed = false;
      const outcome = await ask(question).then(
        (data) => ({ data }),
        (error) => {
          hasFailed = isPassingFailure(error);
          return { error: errorText(error) };
        },
      );
      if (current) setAnswer({ key, ...outcome });
    }
    const timer = setTimeout(answerNow, restMs, question);
    const stop = rpc.onOpen(() => void (hasFailed && answerNow(question)));
    return () => {
      current = false;
      clearTimeout(timer);
      stop();
    };
  }, [key]);
  return answer && answer.key === key ? answer : {};
}
