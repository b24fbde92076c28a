/*
 * Renders the comment field on a test page and checks two promises: typed words outlive the loss
 * of the right to comment, and a paste that carries words beside a picture is left to the browser.
 */
import { expect, test } from 'vitest';
import { control, showPage, type, value } from '../../testing/page.tsx';
import { CommentField } from './comments.tsx';
import type { Task } from './task.ts';

/**
 * Called without an action, it gives a task on which nobody may comment.
 */
const task = (...allowedActions: Task['allowedActions']) => ({ id: 't1', allowedActions }) as unknown as Task;

test('a comment in the making stays in sight when its writer may no longer comment', async () => {
  const { show } = await showPage(<CommentField task={task('comment')} />, {
    'itemNotes.load': () => value({}),
    'itemNotes.save': () => value(null),
  });
  await type('Write a comment', 'His number is on the fridge');
  await show(<CommentField task={task()} />);
  expect(control<HTMLTextAreaElement>('Write a comment').value).toBe('His number is on the fridge');
});

test('text from an Office program is pasted as text, not as the picture beside it', async () => {
  await showPage(<CommentField task={task('comment')} />, {
    'itemNotes.load': () => value({}),
    'itemNotes.save': () => value(null),
  });
  const clipboardData = {
    files: [new File(['picture'], 'image.png', { type: 'image/png' })],
    types: ['text/plain', 'text/html', 'Files'],
  };
  // The event must be cancelable: otherwise defaultPrevented would stay false whatever the field
  // did, and the check would prove nothing.
  const paste = Object.assign(new Event('paste', { bubbles: true, cancelable: true }), { clipboardData });
  control('Write a comment').dispatchEvent(paste);
  expect(paste.defaultPrevented).toBe(false);
});
