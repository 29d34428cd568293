/**
 * Stacks short messages in one overlay that is created at the first call and then reused.
 */
let list: HTMLElement | undefined;

/** Shows a notification above the app, as the device would. */
export function showNotification(title: string, text: string): void {
  if (!list) {
    list = document.createElement('div');
    list.id = 'desk-notifications';
    list.style.cssText =
      'position:fixed;inset:8px 8px auto;z-index:2147483647;display:grid;gap:6px;pointer-events:none';
    document.documentElement.append(list);
  }
  const notification = document.createElement('p');
  notification.style.cssText =
    'margin:0;padding:10px 14px;border-radius:16px;background:#e8eaed;color:#202124;font:14px/1.4 system-ui';
  const heading = document.createElement('strong');
  heading.textContent = title;
  // The text goes in as a plain string, so markup in it shows as characters.
  notification.append(heading, document.createElement('br'), text);
  list.append(notification);
  // A fourth message pushes out the oldest at once; its timer later removes a detached element,
  // which does nothing.
  if (list.childElementCount > 3) list.firstElementChild!.remove();
  setTimeout(() => notification.remove(), 6000);
}
