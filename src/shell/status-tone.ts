/** How the status line looks: neutral, good news, or something the trader should read. */
export type StatusTone = '' | 'ok' | 'warn';
