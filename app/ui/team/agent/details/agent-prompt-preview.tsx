import { Button } from '../../../controls/button.tsx';
import { EmptyState, Loading } from '../../../controls/empty-state.tsx';
import { Group } from '../../../controls/layout/group.tsx';
import { goTo } from '../../../foundation/routes/router.ts';
import { useAgentPrompt } from '../use-agent-read.ts';

const shownLines = 8;

export function AgentPromptPreview({ agentId }: { agentId: string }) {
  const { data, loading } = useAgentPrompt(agentId);
  if (!data) return loading ? <Loading /> : <EmptyState>The system prompt could not be read.</EmptyState>;
  const prompt = data.parts.map(({ text }) => text).join('\n\n');
  const open = () => goTo.prompt(agentId);
  return (
    <Group
      label="System prompt"
      title="System prompt"
      actions={
        <Button variant="ghost" onClick={open}>
          Open
        </Button>
      }
    >
      <div class="prompt-preview">
        <pre>{prompt.split('\n', shownLines).join('\n')}</pre>
        <button type="button" aria-label="Open the system prompt" onClick={open} />
      </div>
    </Group>
  );
}
