/**
 * The provider refuses a request for want of money with different statuses, also with that of a request it cannot
 * read, so its text decides.
 */
const says = (...texts: string[]) => {
  const pattern = new RegExp(texts.join('|'), 'i')
  return (failure: string): boolean => pattern.test(failure)
}

export const isOutOfCredit = says('credit balance is too low', 'billing_error')

/** The limit that the person has set for their account at the provider. */
export const isAtAccountLimit = says('specified (api|workspace api) usage limits')
