const entities: Record<string, string> = { '&': 'amp', '<': 'lt', '>': 'gt', '"': 'quot', "'": '#39' };

/** A text as HTML shows it, between tags and in a quoted attribute. */
export function escapeHtml(text: string): string {
  return text.replace(/[&<>"']/g, (mark) => `&${entities[mark]};`);
}

/** A text as Markdown shows it. */
export function escapeMarkdown(text: string): string {
  return text.replace(/[\\`*_~[\]<>&]/g, '\\$&');
}

/** A text as a regular expression finds it. */
export function escapeRegExp(text: string): string {
  return text.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&');
}
