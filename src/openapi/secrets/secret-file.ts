const secretFiles =
  /(?:^|\/)(?:\.env(?:\.(?!dist$|example$|sample$|template$|tpl$)[^/]*)?|(?!example\.|sample\.|template\.)[^/]+\.(?:env|pem|key|p12|pfx|jks|keystore|kdbx|ppk|asc|gpg|tfvars(?:\.json)?|tfstate)|\.(?:npmrc|netrc|pypirc|pgpass|htpasswd|git-credentials|dockercfg|vault[-_]pass\w*)|_netrc|id_(?:rsa|dsa|ecdsa|ed25519)|(?<!\/templates\/)(?:client_)?secrets?\.(?:json|ya?ml|toml|ini|properties)|credentials(?:\.(?:json|ya?ml|toml|ini|csv))?|service[-_]?account[^/]*\.json)$|(?:^|\/)\.(?:ssh|aws|gnupg|kube)\/|(?:^|\/)\.docker\/config\.json$/i

/** Whether a file of this name is there to hold keys. None of it is shown, kept or sent. */
export const isSecretFile = (path: string): boolean => secretFiles.test(path)
