import './ai-tag.css';

export function AiTag() {
  return (
    <span class="ai-tag" title="AI agent">
      AI
    </span>
  );
}
