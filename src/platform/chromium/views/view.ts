import { fault } from '../../fault.ts'

/**
 * Pages inside the main window come with the tasks' browser. Until then this is what `newView` fails with; nobody can
 * hold a view, so `attach`, `attachBehind` and `detach` have nothing to do.
 */
export const viewsNotHere = () => fault('NOT_HERE', 'This build cannot show web pages inside its window yet.')
