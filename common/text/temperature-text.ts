/** A model's sampling temperature: "0.7", "0.76", "1.0". */
export function temperatureText(temperature: number): string {
  const text = String(Math.round(temperature * 100) / 100);
  return text.includes('.') ? text : `${text}.0`;
}
