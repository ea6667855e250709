import { useEffect, useState } from 'preact/hooks';
import { errorText } from '../../../../common/errors.ts';

const restMs = 250;

/** Asks once the question has stopped changing. An answer counts only for the question that it was given to. */
export function useAnswerAtRest<Question, Data>(
  question: Question | undefined,
  ask: (question: Question) => Promise<Data>,
): { data?: Data; error?: string } {
  const key = JSON.stringify(question);
  const [answer, setAnswer] = useState<{ key: string; data?: Data; error?: string }>();
  useEffect(() => {
    if (question === undefined) return undefined;
    let current = true;
    const timer = setTimeout(async () => {
      const outcome = await ask(question).then(
        (data) => ({ data }),
        (error) => ({ error: errorText(error) }),
      );
      if (current) setAnswer({ key, ...outcome });
    }, restMs);
    return () => {
      current = false;
      clearTimeout(timer);
    };
  }, [key]);
  return answer && answer.key === key ? answer : {};
}
