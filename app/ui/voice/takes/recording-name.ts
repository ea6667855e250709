/** In local time. From the second piece on, the number follows. */
export function recordingName(startedAt: number, piece: number): string {
  const time = new Date(startedAt);
  const two = (value: number) => String(value).padStart(2, '0');
  const day = [time.getFullYear(), two(time.getMonth() + 1), two(time.getDate())].join('-');
  const number = piece > 1 ? ` (${piece})` : '';
  return `Dictation ${day} ${two(time.getHours())}-${two(time.getMinutes())}${number}.wav`;
}
