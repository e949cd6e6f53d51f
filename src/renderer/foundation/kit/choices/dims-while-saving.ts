/**
 * For a control that is disabled while its own change is saved, which as a rule takes milliseconds. Such a control
 * says `aria-disabled` and ignores input by itself: the `disabled` attribute would take its focus away, and somebody
 * at the keyboard would lose their place with every change. It dims only when the wait lasts, so it never flickers.
 */
export const DIMS_WHILE_SAVING =
  'transition-opacity aria-disabled:cursor-not-allowed aria-disabled:opacity-60 aria-disabled:delay-200'
